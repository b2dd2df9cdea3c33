// What the header of every view begins with.
//
// A view is filled before each showing, by its owner: it sends no requests, never shows or closes itself and
// leaves its own buttons to whoever shows it. Rows and pictures that it makes while it is filled it handles
// itself, and reports by the functions given to its fill. It lives as long as the lobby, so a fill sets
// everything that it decides, and replaces what the last one added.
#pragma once

#include "gui/button.h"
#include "gui/text_field.h"

namespace lobby {

using namespace gui;

}  // namespace lobby
