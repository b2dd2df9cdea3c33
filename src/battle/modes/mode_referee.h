// Lets the server check a duel between players, without a display. The moves of both sides arrive as lobby
// events, and each must follow the same rules as a player's own moves.
#pragma once

#include "battle/modes/mode_pvp.h"

namespace battle {

class ModeReferee : public ModePVP {
 public:
  using ModePVP::ModePVP;

 private:
  int sideOfReceivedMove() const override { return isPlayerTurn ? 0 : 1; }
};

}  // namespace battle
