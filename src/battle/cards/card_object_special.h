// A golden card. It is shown to both players for a moment, then flies to its target and applies its rule.
#pragma once

#include "battle/cards/card_object.h"
#include "runtime/timer.h"

namespace battle {

class CardObjectSpecial : public CardObject {
 public:
  using CardObject::CardObject;

  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void CreateBlackFrame();  // shows that the card is upgraded

  void CreateSkilledImages() override;
  void StageResized() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void MoveToTarget();
  void ActivateEffect();
  void PulseShimmer();

  CardObject* targetCard_ = nullptr;
  runtime::Container* flightLayer_ = nullptr;  // the layer above all windows; null unless the card is in it
  runtime::DelayedCall showing_;  // ends the time for which the card is shown in the middle of the screen
  runtime::Container* shimmer_ = nullptr;  // only for cards that aren't upgraded
  bool shimmerRises_ = true;
};

}  // namespace battle
