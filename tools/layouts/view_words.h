// Describes in words what players see in the lobby's views.
#pragma once

#include <string>

#include "gui/symbol.h"

// Describes what a view shows now. Buttons are in square brackets, pictures in angle brackets:
//
//   <room_frost>
//   [<mode_duel> PvP DUEL]
//   [disabled: <mode_arena> ARENA]
std::string describe(const gui::Symbol& view);

// Describes all views with their sample data, in English, and then lists the texts of all items. Each view
// begins with a line for its name, and the others are indented. The text is the same on each machine and day.
// For that, the function sets the time zone to UTC.
std::string describeViews();
