// The lessons after the first duel: what a kingdom is good for.
#pragma once

#include <string>

#include "lobby/lessons/lesson.h"

namespace lobby {

class Lessons {
 public:
  explicit Lessons(Client& client);

 private:
  void tryToLaunch(const std::string& stage);
  bool goOn();  // with the one in which the game was closed

  Client& client_;
  Lesson gold_mine_, long_;
};

}  // namespace lobby
