// Three missions, and between them deck, smith and alchemist: all that makes a player stronger.
#pragma once

#include "lobby/lessons/lesson.h"

namespace lobby {

extern const std::span<const Lesson::Step> longLesson;

// He can pay for all that it asks for, and has done none of it.
bool longLessonIsAvailable(Client& client);

}  // namespace lobby
