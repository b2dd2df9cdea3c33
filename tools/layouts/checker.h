// Finds visible faults in a view.
#pragma once

#include <string>
#include <vector>

#include "gui/symbol.h"

// Lists texts that are too small to read or don't fit into their boxes, distorted pictures, and buttons that
// stick out of the view or overlap each other or texts. `height` is that of the display for which a screen
// was laid out.
std::vector<std::string> faultsOf(const gui::Symbol& view, double height = 720);
