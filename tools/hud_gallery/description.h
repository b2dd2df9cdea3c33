// Describes what a battle shows, to compare it on screens of different sizes.
#pragma once

#include <string>
#include <vector>

#include "runtime/stage.h"

// A line for each visible text, picture and coloured area, from back to front, such as
//
//   WindowPlask > UIButtonVariantB > TextField "YES": 160 x 48 at 430, 526
using Description = std::vector<std::string>;

// The description is the same for screens of all sizes, if everything grows with the screen.
Description describe(const runtime::Stage& stage);

// Returns the first line that differs, in both versions. Returns "" if there is none.
std::string differenceBetween(const Description& expected, const Description& shown);

// Returns the first line with Russian letters, or "".
std::string russianTextIn(const Description& description);
