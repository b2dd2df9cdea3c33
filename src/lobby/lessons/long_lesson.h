// Three missions, and between them deck, smith and alchemist: all that makes a player stronger.
#pragma once

#include "lobby/lessons/lesson.h"

namespace lobby {

extern const std::span<const Lesson::Step> longLesson;

inline constexpr unsigned NUM_MISSIONS = 3;
unsigned missionsOver(unsigned steps);  // number of missions that are over after this many steps

bool canAffordLongLesson(Client& client);  // whether the player has enough coins for the rest of it
// Whether the player can afford all of it, and has done nothing of it yet.
bool longLessonIsAvailable(Client& client);

}  // namespace lobby
