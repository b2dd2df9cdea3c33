// Describes in words what effects show.
#pragma once

#include <string>
#include <vector>

#include "battle/board/entity.h"
#include "runtime/canvas.h"

// Returns a line for each visible picture, text and particle of these effects:
//
//   <diamond_0000> 50 x 50 at 670, 380
//   "-12" at 640, 470, opacity 50%
//   particle of hitSparks 10 x 10 at 640, 290, additive
//
// The place is that of the middle on the screen. Numbers are rounded to ten. Cards are left out. The lines
// are the same on each machine, if the effects are.
std::vector<std::string> describe(const std::vector<battle::Entity*>& effects, runtime::Canvas& canvas);

// Adds those lines of `others` whose picture has no line yet. An animation counts as one picture.
void addMissingPictures(const std::vector<std::string>& others, std::vector<std::string>& lines);

// Replaces equal lines by a single one, such as "sound fireworks_1, 3 times".
std::vector<std::string> withoutRepetitions(const std::vector<std::string>& lines);
