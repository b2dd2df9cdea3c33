// Describes what a battle shows, to compare it on screens of different sizes.
#pragma once

#include <string>
#include <vector>

#include "battle/game.h"

// A visible text, picture or coloured area
struct Part {
  std::string words;  // its text or name, behind the entities that contain it
  std::string place;  // size and position
  std::string toString() const { return words + ": " + place; }
  bool operator==(const Part&) const = default;
};

// All parts from back to front, such as
//
//   WindowPlask > UIButtonVariantB > <button_small_decorated_red1>: 300 x 80 at 360, 510
//   WindowPlask > UIButtonVariantB > "YES": 160 x 48 at 430, 526
using Description = std::vector<Part>;

// The description is the same for screens of all sizes, if everything grows with the screen.
Description describe(const battle::Game& game);

// Returns the first part that differs, in both versions. Returns "" if there is none.
std::string differenceBetween(const Description& expected, const Description& shown);

// Returns the first part with Russian letters, or "".
std::string russianTextIn(const Description& description);
