// What every duel shares: the order of turns and phases, the banner and the opening of the hands.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeDuel : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void ContinueBattle() override;

 protected:
  // Plays the card from its hand, which draws what `drawn` says, and moves phase and turn on.
  void PlaceFromHand(CardObject& card, CardCell& cell, const Play& play);
  void GiveTurnAway();  // after a pass or a skipped turn
  void AnnounceTurn();
};

}  // namespace battle
