#include "battle/cards/card_object_special.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/hud.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double showingTime = 1000;    // milliseconds at the middle of the screen
constexpr double uprightingSpeed = 10;  // easing rate, per second

// The marks of a card change by the same amount in each frame, so they slow down together with the frame rate
// while nobody plays.
constexpr double discTurn = 0.025;  // radians
constexpr double shimmerStep = 0.01;
constexpr double faintestShimmer = 0.2, brightestShimmer = 0.75;  // opacity

}  // namespace

// Playing

// Plays the card on the card in `targetCell`. It moves to the middle of the screen, waits there for a moment,
// then moves onto its target.
void CardObjectSpecial::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  if (!targetCell) return;
  game.mode->isSupportUsed = true;  // only units can be played in the next phase
  targetCard_ = targetCell->childCard;

  rotation = FMath::RAD * 180;  // upside down; Update turns the card upright during its flight
  isCollidable = false;         // lets the player tap windows below the card
  game.hud.DarkenScreen();
  flightLayer_ = &game.hud.layerAboveWindows();
  MoveToLayer(*flightLayer_, play);
  setScale(game.screenScaleFactor);

  const auto showForAMoment = [this] {
    rotation = 0;
    showing_ = runtime::DelayedCall(game.timers, showingTime, [this] { MoveToTarget(); });
  };
  const double middleX = game.screenWidth / 2.0;
  const double middleY = game.screenHeight / 2.0;
  SetDestination(middleX, middleY, Movement::smooth, showForAMoment);
}

// Called when the card has been shown in the middle of the screen.
void CardObjectSpecial::MoveToTarget() {
  game.hud.BrightenScreen();
  flightLayer_ = nullptr;
  const bool isTargetGone = !targetCard_ || targetCard_->isDestroyed;
  if (isTargetGone) {
    game.scene.Remove(this);
    game.mode->StartCalcs();  // resolves the board, after which the battle continues
    return;
  }

  game.sounds.PlaySound("special_use");
  EffectSpecialActivated(*targetCard_);
  MoveToLayer(*game.scene.unitsContainer);  // from above the windows to the board
  setScale(1);
  SetDestination(targetCard_->x, targetCard_->y, Movement::smooth, [this] { ActivateEffect(); });
}

// Called when the card has reached its target. Applies the card's rule, and removes the card.
void CardObjectSpecial::ActivateEffect() {
  // Called when the rule has taken effect. The card itself may have been removed by then.
  const Done resolveBoard = game.callback([&game = game] { game.mode->StartCalcs(); });
  try {
    game.mode->UseSpecial(*this, *targetCard_, resolveBoard);
  } catch (const std::exception& error) {
    game.application.log.write(toString() + ".ActivateEffect() " + error.what());
    resolveBoard();  // otherwise the battle couldn't continue
  }
  game.scene.Remove(this);  // the object isn't destroyed before the battle ends
}

// Called when the size of the screen has changed. Keeps the card in the middle of the screen.
void CardObjectSpecial::StageResized() {
  const bool isShownAboveWindows = flightLayer_ != nullptr;
  if (!isShownAboveWindows) return;  // the card is in a hand or on the board
  setScale(game.screenScaleFactor);
  const runtime::Point middle{game.screenWidth / 2.0, game.screenHeight / 2.0};
  if (isMoving()) {
    Redirect(middle);
  } else {
    setPosition(middle);
  }
}

// Called when the card has been removed from a hand or from the board.
void CardObjectSpecial::Removed() {
  showing_.cancel();
  targetCard_ = nullptr;
  shimmer_ = nullptr;
  CardObject::Removed();
}

// Looks

// Called when the card's face has been created. Upgraded cards have a black frame, and all others shimmer.
void CardObjectSpecial::CreateSkilledImages() {
  const bool isUpgraded = isSkilled;  // special cards have no skills
  if (isUpgraded) {
    CreateBlackFrame();
  } else {
    shimmer_ = &face->skillMarks().make<FourQuadrants>(texture("special_gold_effect"));
    shimmer_->setScale(1.05);
    shimmer_->alpha = faintestShimmer;
  }
}

void CardObjectSpecial::CreateBlackFrame() {
  face->showSkilled();  // replaces the golden frame with a black one, and removes the shimmer's picture
  shimmer_ = nullptr;
}

// Called in each frame. Turns the card upright while it flies to the middle of the screen, and animates its
// face.
void CardObjectSpecial::Update(double seconds) {
  CardObject::Update(seconds);
  if (isDestroyed) return;
  if (shimmer_) {
    PulseShimmer();
  } else if (face) {
    face->skillMarks().rotation += discTurn;  // the disc of an upgraded card
  }

  const bool isTurningUpright = rotation != 0 && isMoving();
  if (isTurningUpright) {
    // Each frame removes the same share of the remaining rotation, so the card turns ever more slowly.
    const double removedShare = std::min(1.0, uprightingSpeed * seconds);
    rotation -= rotation * removedShare;
  }
}

// Lets the shimmer brighten and fade.
void CardObjectSpecial::PulseShimmer() {
  shimmer_->alpha += shimmerRises_ ? shimmerStep : -shimmerStep;
  if (shimmer_->alpha >= brightestShimmer) shimmerRises_ = false;
  if (shimmer_->alpha <= faintestShimmer) shimmerRises_ = true;
}

}  // namespace battle
