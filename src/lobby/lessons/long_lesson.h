// The long lesson: three missions, and between them the deck, the smith and the alchemist, who make the
// player stronger.
#pragma once

#include "lobby/lessons/lesson.h"

namespace lobby {

extern const std::span<const Lesson::Step> long_lesson;

inline constexpr unsigned NUM_MISSIONS = 3;
unsigned countPlayedMissions(unsigned steps);  // number of missions that are over after this many steps

bool canAffordRestOfLongLesson(Client& client);  // whether the player has the coins that its steps cost
// Whether the player can afford the whole lesson, and hasn't done any part of it yet.
bool longLessonIsAvailable(Client& client);

}  // namespace lobby
