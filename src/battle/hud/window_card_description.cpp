#include "battle/hud/window_card_description.h"

#include <algorithm>

#include "battle/cards/card_object.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_card_loged.h"

namespace battle {

// Description of a card in the hand

// Called when the window opens. In the tutorial, the lesson closes it.
void WindowCardDescription::Added() {
  CardPlaque::Added();
  if (!game.isTutorial()) AddCloseButton([this] { Close(); });
}

void WindowCardDescription::Set(const CardObject& card) {
  Fill(*card.cardInfo, card.team, card.isSkilled, card.params);
  const runtime::Point cardOnScreen = card.localToGlobal({});
  const runtime::Point start = picture_->parent()->globalToLocal(cardOnScreen);
  picture_->setPosition(start);
  picture_->setScale(0.5);
  isPictureFlying_ = true;
  setUpdatable(true);
}

// Called in each frame while something moves or fades. The picture moves to its place first, and then the
// panel fades in.
void WindowCardDescription::Update(double seconds) {
  if (isPictureFlying_) {
    FlyToPlace(seconds);
  } else {
    CardPlaque::Update(seconds);
  }
}

// Moves the card's picture to its place on the panel. When it has arrived, the panel fades in.
void WindowCardDescription::FlyToPlace(double seconds) {
  constexpr double flightSpeed = 16;  // easing rate, per second
  const runtime::Point destination{pictureX, 0};
  const runtime::Point way = destination - picture_->position();
  const bool arrives = way.length() <= 1;
  // Each step covers the same share of the remaining way, and the last one all of it.
  const double share = arrives ? 1 : std::min(1.0, flightSpeed * seconds);
  const double missingScale = 1 - picture_->scaleX;
  picture_->setPosition(picture_->position() + way * share);
  picture_->setScale(picture_->scaleX + missingScale * share);
  if (!arrives) return;

  isPictureFlying_ = false;
  Show();
}

// Fades out the description, which then closes.
void WindowCardDescription::Close() {
  if (!hasCard()) return;  // it is closing already
  isPictureFlying_ = false;
  Hide();
}

// Called when the panel has faded out.
void WindowCardDescription::Hidden() { game.gui.CloseWindow(this); }

// Description of a card in the log

// Called when the player taps an entry of the log for the first time.
void WindowCardLogDescription::Added() {
  CardPlaque::Added();
  closeButton_ = AddCloseButton([this] { Close(); });
}

// Called when the battle ends.
void WindowCardLogDescription::Removed() {
  currentSelected = nullptr;
  closeButton_ = nullptr;
  CardPlaque::Removed();
}

// Shows the entry's card. Its small picture is hidden in the log meanwhile.
void WindowCardLogDescription::Set(UICardLoged& entry) {
  if (currentSelected) currentSelected->visible = true;  // the entry that was shown before
  currentSelected = &entry;
  entry.visible = false;
  Fill(*entry.cardInfo, entry.team, entry.isSkilled, entry.values);
  visible = true;
  SetTouchable(true);
  Show();
}

// Fades out the description. The small picture appears in the log again.
void WindowCardLogDescription::Close() {
  if (!currentSelected) return;
  currentSelected->visible = true;
  currentSelected = nullptr;
  Hide();
}

// Called when the panel has faded out. The window stays open, but no longer takes taps.
void WindowCardLogDescription::Hidden() {
  visible = false;
  SetTouchable(false);
}

void WindowCardLogDescription::SetTouchable(bool isTouchable) {
  isCollidable = isTouchable;
  closeButton_->isCollidable = isTouchable;
}

}  // namespace battle
