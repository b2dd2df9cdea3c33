// Checks a live duel without a display: the lobby sends the moves of both sides, and each must follow the
// rules that hold for players.
#pragma once

#include "battle/modes/mode_pvp.h"

namespace battle {

class ModeReferee : public ModePVP {
 public:
  using ModePVP::ModePVP;

 private:
  int mover() const override { return isPlayerTurn ? 0 : 1; }
};

}  // namespace battle
