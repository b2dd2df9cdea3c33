// A shooting trial: the titan fires at covered cards, and five of them are mines.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class Skill_Titan;

class ModeTitan : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void UseCard(Entity* entity, const Placement& enemy = {}) override;
  void ContinueBattle() override;
  void EndCalcs() override;

 private:
  void LayMine(CardObjectUnit& unit);
  void Toggle(CardObjectUnit& mine);
  void BallHasHit();
  void SetCanFire(bool canFire);

  CardObjectUnit* titan_ = nullptr;
  bool canFire_ = false;
  int ballsFlying_ = 0;      // fireballs from exploded mines that haven't hit the player's health yet
  bool isResolved_ = false;  // the board is resolved, but fireballs are still flying
  std::vector<EffectHandle> selections_;  // a marker for each target
};

}  // namespace battle
