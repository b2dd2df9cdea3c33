// What the trials share: the player attacks units that are on the board from the beginning.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeTrial : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;

 protected:
  virtual void PrepareBoard() = 0;  // adds the units
  void AnnounceAttack();            // shows a banner that says "ATTACK!", then calls ContinueBattle

  // Adds a unit of the cell's side.
  CardObjectUnit& PutOnBoard(const CardInfo& info, CardCell& cell);
  // Returns a random unit of the side's deck without removing it, or null if the deck contains no units.
  const CardInfo* RandomUnit(int team) const;
};

}  // namespace battle
