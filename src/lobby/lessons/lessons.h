// The lessons after the first duel, which explain the kingdom. Begun by `Navigator::tryToLaunchTutorial`.
#pragma once

#include <string>

#include "lobby/lessons/lesson.h"

namespace lobby {

class Lessons {
 public:
  explicit Lessons(Client& client);

 private:
  void tryToLaunch(const std::string& stage);
  void launchAfterLogin();
  std::string interruptedLesson();
  void resume(const std::string& stage);
  void beginLongLesson();

  Client& client_;
  Lesson gold_mine_lesson_, long_lesson_;
};

}  // namespace lobby
