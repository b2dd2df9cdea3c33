// What a skill holds while a step of the resolution waits for it.
#pragma once

#include <functional>
#include <memory>

#include "battle/done.h"

namespace battle {

class Game;

// Ends once, in one of two ways. A skill that lets go of it unended is reported, and the step goes on.
class Hold {
 public:
  Hold(Game& game, std::function<void()> goOn, std::function<void()> restart);

  void goOn() const;     // with the next skill of the step
  void restart() const;  // drops the steps that are left: the board is resolved from the start

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace battle
