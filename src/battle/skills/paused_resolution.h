// Makes the resolution of the board wait until a skill has finished.
#pragma once

#include <functional>
#include <memory>

#include "battle/done.h"

namespace battle {

class Game;

// Each skill gets a PausedResolution when it is called. When it has finished, it must call one of the two
// functions, once. If it destroys all copies of the PausedResolution without a call, an error is logged and
// the resolution continues.
class PausedResolution {
 public:
  PausedResolution(Game& game, std::function<void()> resume, std::function<void()> restart);

  void continueWithNextSkill() const;
  void resolveBoardAgain() const;  // skips everything else, and begins again with the first skill

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace battle
