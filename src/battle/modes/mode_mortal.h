// A board full of ties: the player may only weaken it with spells.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeMortal : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void NextTurn() override;
  void ContinueBattle() override;

 private:
  void FillBoard();
};

}  // namespace battle
