// The mortal trial: the board is full of ties, which the player can only break with spells.
#pragma once

#include "battle/modes/mode_trial.h"

namespace battle {

class ModeMortal : public ModeTrial {
 public:
  using ModeTrial::ModeTrial;

  void UseCard(Entity& tapped) override;
  void NextTurn() override;
  void ContinueBattle() override;

 private:
  void PrepareBoard() override;
};

}  // namespace battle
