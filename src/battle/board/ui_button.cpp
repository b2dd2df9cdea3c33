#include "battle/board/ui_button.h"

#include <utility>

#include "battle/board/input.h"
#include "battle/game.h"

namespace battle {

namespace {

constexpr double growthWhenPressed = 0.15;
constexpr double longPress = 1;     // seconds
constexpr double longestTap = 0.2;  // seconds; buttons with a long press ignore taps that take longer

}  // namespace

UIButton::UIButton(Game& game, double x, double y, runtime::TexturePtr texture)
    : UIComponent(game, x, y), texture_(std::move(texture)) {
  isCollidable = true;
  setUpdatable(true);
}

void UIButton::Added() {
  UIComponent::Added();
  if (texture_ && !image) {
    image = &make<runtime::Image>(texture_).center();
  }
  baseScale_ = scaleX;
}

void UIButton::Removed() {
  callback = delayedCallback = nullptr;
  image = nullptr;
  UIComponent::Removed();
}

void UIButton::Pressed() {
  if (isBlocked) return;
  isPressed = true;
  wasLongPress_ = false;
  isNewPress_ = true;
  pressedSeconds_ = heldStillSeconds_ = 0;
  if (scaleX <= baseScale_) setScale(scaleX + growthWhenPressed);
}

void UIButton::LetGo(bool overIt) {
  if (overIt) {
    Released();
  } else {
    isPressed = false;
  }
}

void UIButton::Released(bool callCallback, bool calledByOther) {
  const bool hasLongPress = delayedCallback != nullptr;
  const bool wasHeldTooLong = isPressed && hasLongPress && pressedSeconds_ > longestTap;
  const bool isTap = !wasLongPress_ && !wasHeldTooLong;
  wasLongPress_ = false;
  isPressed = false;
  if (isBlocked || !isTap) return;

  const bool wasOn = isTriggered, isRadioButton = isSwitchable;
  if (wasOn && isRadioButton && !calledByOther) return;  // only another button can switch it off
  if (isTrigger) isTriggered = !wasOn;                   // each tap switches a trigger on or off
  const bool isSwitchedOff = isTrigger && wasOn;
  const auto call = callback;  // copied, because the call may remove the button
  if (call && callCallback && !isSwitchedOff) call();
}

void UIButton::Update(double seconds) {
  const bool hasPointerMoved = game.playerInput.MOUSE_DELTA != runtime::Point{};
  const bool isHeldStill = isPressed && !hasPointerMoved;
  // Pressed enlarges the button. It shrinks to its usual size while the finger moves, or after its release.
  const bool isEnlarged = scaleX > baseScale_;
  if (isEnlarged && !isHeldStill && !isFreezeSize) {
    setScale(std::max(baseScale_, scaleX - seconds));
    heldStillSeconds_ = 0;  // moving the finger restarts the long press, but only until the button has shrunk
  }

  if (!isPressed) return;
  if (isNewPress_) {
    isNewPress_ = false;  // not counted yet, because this frame's time passed before the press
  } else {
    CountHeldTime(seconds);
  }
}

// Calls delayedCallback when the button has been held for a second without moving the finger.
void UIButton::CountHeldTime(double seconds) {
  pressedSeconds_ += seconds;
  heldStillSeconds_ += seconds;
  if (heldStillSeconds_ < longPress) return;
  heldStillSeconds_ = 0;
  if (!delayedCallback) return;  // the button stays pressed until it is released
  isPressed = false;
  wasLongPress_ = true;
  const auto call = delayedCallback;  // copied, because the call may remove the button
  call();
}

// Labels

void UIButtonVariantA::Added() {
  UIButton::Added();
  AddSkin(buttonColor == 0xFF0000 ? "button_small_decorated_red1" : "button_small_decorated_green1",
          /*textSize=*/70);
}

void UIButtonVariantB::Added() {
  UIButton::Added();
  AddSkin("button_small_decorated_red1", /*textSize=*/50);
}

void UIButtonVariantA::AddSkin(const char* picture, double textSize) {
  constexpr double labelWidth = 300, labelHeight = 100;  // the space between the button's ornaments
  make<runtime::Image>(game.texture(picture)).center();
  AddText(buttonText, runtime::TextField::Style::centered(textSize, labelWidth, labelHeight))
      .setPosition({-labelWidth / 2, -labelHeight / 2});
}

}  // namespace battle
