#include "battle/modes/tutorial_arrow.h"

#include "battle/cards/card_object.h"

namespace battle {

void TutorialArrow::PointAt(Entity& target) {
  target_ = &target;
  Send(/*onlyMovesArrow=*/false);
}

void TutorialArrow::StageResized() { Send(/*onlyMovesArrow=*/true); }

// Tells the lobby where the arrow has to point.
void TutorialArrow::Send(bool onlyMovesArrow) {
  const bool isTargetShown = target_ && target_->parent();
  if (!isTargetShown) return;
  runtime::Point place = target_->position();
  const auto* card = dynamic_cast<CardObject*>(target_);
  const bool isInHand = card && card->parentHub;
  if (isInHand) place = card->parentHub->slot(card->inHubID);  // the card may still be moving there

  const runtime::Point tip = target_->parent()->localToGlobal(place);  // on the stage
  (void)lobby_.Send(&Lobby::Commands::Tutorial_SetArrow, tip.x, tip.y, onlyMovesArrow);
}

// Moves the arrow out of view.
void TutorialArrow::Hide() {
  constexpr double leftOfStage = -1000;
  (void)lobby_.Send(&Lobby::Commands::Tutorial_SetArrow, leftOfStage, 0, /*onlyMovesArrow=*/true);
}

}  // namespace battle
