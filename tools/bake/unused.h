// Finds pictures that the game doesn't use.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "manifest.h"

// Lists pictures whose names aren't in the game's code, layouts and tables. A part of a name, such as "seal_"
// or "_skill", uses all pictures that contain it.
std::vector<std::string> unusedPictures(const std::vector<Picture>& pictures,
                                        const std::filesystem::path& project);
