// What a player would see wrong in a view.
#pragma once

#include <string>
#include <vector>

#include "gui/symbol.h"

// Texts that are too small to read or don't fit into their boxes, buttons that stick out of the view or lie
// over each other or over texts. A screen has the height for which it was laid out.
std::vector<std::string> faultsOf(const gui::Symbol& view, double height = 720);
