// Pictures that nobody asks for.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "manifest.h"

// Those whose names stand nowhere in the game's code, layouts and tables. A part of a name, as "seal_" or
// "_skill", asks for all that have it.
std::vector<std::string> unusedPictures(const std::vector<Picture>& pictures,
                                        const std::filesystem::path& project);
