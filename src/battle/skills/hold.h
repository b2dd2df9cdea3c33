// Makes the resolution of the board wait until a skill has finished.
#pragma once

#include <functional>
#include <memory>

#include "battle/done.h"

namespace battle {

class Game;

// Each skill gets a Hold when it is called. When it has finished, it must call either goOn or restart, once.
// If it destroys all copies of the Hold without calling either, an error is logged and the resolution
// continues.
class Hold {
 public:
  Hold(Game& game, std::function<void()> goOn, std::function<void()> restart);

  void goOn() const;     // continues with the next skill
  void restart() const;  // skips everything else and resolves the board from the start

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace battle
