#include "battle/board/ui_button.h"

#include <utility>

#include "battle/board/input.h"
#include "battle/game.h"

namespace battle {

constexpr double growthWhenPressed = 0.15;
constexpr double longPress = 1;     // seconds
constexpr double longestTap = 0.2;  // seconds; buttons with a long press ignore taps that take longer

UIButton::UIButton(Game& game, double x, double y, runtime::TexturePtr texture)
    : UIComponent(game, x, y), texture_(std::move(texture)) {
  isCollidable = true;
  setUpdatable(true);
}

void UIButton::Added() {
  UIComponent::Added();
  if (texture_ && !image) image = &make<runtime::Image>(texture_).center();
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
  if (overIt) return Released();
  isPressed = false;
}

void UIButton::Released(bool callCallback, bool byOtherButton) {
  const bool hasLongPress = delayedCallback != nullptr;
  const bool wasHeldTooLong = isPressed && hasLongPress && pressedSeconds_ > longestTap;
  const bool isTap = !wasLongPress_ && !wasHeldTooLong;
  wasLongPress_ = false;
  isPressed = false;
  if (isBlocked || !isTap) return;

  const bool wasOn = isTriggered, isRadioButton = isSwitchable;
  if (isRadioButton && wasOn && !byOtherButton) return;  // only another button can switch it off
  if (isTrigger) {  // an on-off switch, which only calls `callback` when it is switched on
    isTriggered = !wasOn;
    if (wasOn) return;
  }
  const auto call = callback;  // copied, because the call may remove the button
  if (call && callCallback) call();
}

void UIButton::Update(double seconds) {
  const bool hasPointerMoved = game.playerInput.MOUSE_DELTA != runtime::Point{};
  const bool isHeldStill = isPressed && !hasPointerMoved;
  // A press enlarges the button. It shrinks to its usual size while the finger moves, or after the release.
  const bool isShrinking = scaleX > baseScale_ && !isHeldStill && !isFreezeSize;
  if (isShrinking) setScale(std::max(baseScale_, scaleX - seconds));

  if (!isPressed) return;
  // Moving the finger restarts the long press, but no longer when the button has its usual size.
  if (isShrinking) heldStillSeconds_ = 0;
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
