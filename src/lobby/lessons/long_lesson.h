// Three missions, and between them deck, smith and alchemist: all that makes a player stronger.
#pragma once

#include "lobby/lessons/lesson.h"

namespace lobby {

extern const std::span<const Lesson::Step> longLesson;

inline constexpr unsigned NUM_MISSIONS = 3;
unsigned missionsOver(unsigned steps);  // within its first steps

bool canAffordLongLesson(Client& client);    // he can pay for what is left of it
bool longLessonIsAvailable(Client& client);  // and has done none of it

}  // namespace lobby
