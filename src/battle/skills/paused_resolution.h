// Makes the resolution of the board wait until a skill has finished.
#pragma once

#include <functional>
#include <memory>

#include "battle/done.h"

namespace battle {

class Game;

// Each skill gets a PausedResolution when it is called. When it has finished, it must call either resume or
// restart, once. If it destroys all copies of the PausedResolution without calling either, an error is logged
// and the resolution continues.
class PausedResolution {
 public:
  PausedResolution(Game& game, std::function<void()> resume, std::function<void()> restart);

  void resume() const;   // continues with the next skill
  void restart() const;  // skips everything else and resolves the board from the start

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace battle
