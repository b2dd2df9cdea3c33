// The mortal trial: the board is full of ties, which the player can only break with spells.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeMortal : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void UseCard(Entity& tapped) override;
  void NextTurn() override;
  void ContinueBattle() override;

 private:
  void FillBoard();
  void AnnounceTurn();
};

}  // namespace battle
