// A shooting trial: the titan fires at covered cards, and five of them are mines.
#pragma once

#include "battle/modes/mode_trial.h"

namespace battle {

class Skill_Titan;

class ModeTitan : public ModeTrial {
 public:
  using ModeTrial::ModeTrial;

  void UseCard(Entity& tapped) override;
  void ContinueBattle() override;
  void EndCalcs() override;

 private:
  void PrepareBoard() override;
  void PlaceTitan();
  std::vector<CardObjectUnit*> PlaceTargets();
  void TurnIntoMine(CardObjectUnit& unit);
  void Toggle(CardObjectUnit& mine);  // sets off the mine
  void FireballHasHit();
  void SetCanFire(bool canFire);

  CardObjectUnit* titan_ = nullptr;
  bool canFire_ = false;
  int fireballsInFlight_ = 0;  // fireballs from exploded mines that haven't hit the player's health yet
  bool isWaitingForFireballs_ = false;      // the board is resolved, but fireballs are still flying
  std::vector<EffectHandle> targetArrows_;  // around each target
};

}  // namespace battle
