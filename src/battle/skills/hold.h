// Lets a skill keep a step of the resolution waiting until the skill is done.
#pragma once

#include <functional>
#include <memory>

#include "battle/done.h"

namespace battle {

class Game;

// A skill calls one of the two functions, once. If it drops all copies without a call, an error is logged and
// the step continues.
class Hold {
 public:
  Hold(Game& game, std::function<void()> goOn, std::function<void()> restart);

  void goOn() const;     // continues with the next skill of the step
  void restart() const;  // skips the remaining steps and resolves the board from the start

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace battle
