#include "battle/board/ui_button.h"

#include <utility>

#include "battle/board/player_input.h"
#include "battle/colors.h"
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

// Called when the button has been added to the scene.
void UIButton::Added() {
  UIComponent::Added();
  if (texture_ && !image) image = &make<runtime::Image>(texture_).center();
  baseScale_ = scaleX;
}

// Called when the button has been removed from the scene.
void UIButton::Removed() {
  callback = delayedCallback = nullptr;
  image = nullptr;
  UIComponent::Removed();
}

// Called when the player touches the button. Enlarges it.
void UIButton::Pressed() {
  if (isBlocked) return;
  isPressed = true;
  wasLongPress_ = false;
  isNewPress_ = true;
  pressedSeconds_ = heldStillSeconds_ = 0;
  const bool isEnlarged = scaleX > baseScale_;  // still, by the previous press
  if (!isEnlarged) setScale(scaleX + growthWhenPressed);
}

// Called when the press ends. It only counts if the finger is still over the button.
void UIButton::LetGo(bool overIt) {
  if (overIt) {
    Released();
  } else {
    isPressed = false;
  }
}

void UIButton::Released(bool callCallback, bool byOtherButton) {
  const bool hasLongPress = delayedCallback != nullptr;
  const bool wasHeldTooLong = isPressed && hasLongPress && pressedSeconds_ > longestTap;
  // A long press has already called delayedCallback.
  const bool isTap = !wasLongPress_ && !wasHeldTooLong;
  wasLongPress_ = false;
  isPressed = false;
  if (isBlocked || !isTap) return;

  if (isTrigger) {
    const bool staysOn = isTriggered && isSwitchable && !byOtherButton;
    if (staysOn) return;
    isTriggered = !isTriggered;
    if (!isTriggered) return;  // only switching it on calls `callback`
  }

  const auto call = callback;  // copied, because the call may remove the button
  if (call && callCallback) call();
}

// Called in each frame. A press enlarges the button. It shrinks to its usual size while the finger moves, or
// after the release.
void UIButton::Update(double seconds) {
  const bool hasPointerMoved = game.playerInput.MOUSE_DELTA != runtime::Point{};
  const bool isHeldStill = isPressed && !hasPointerMoved;
  const bool isShrinking = scaleX > baseScale_ && !isHeldStill && !isFreezeSize;
  if (isShrinking) {
    setScale(std::max(baseScale_, scaleX - seconds));
    heldStillSeconds_ = 0;  // a long press has to begin again
  }
  if (isPressed) CountHeldTime(seconds);
}

// Calls delayedCallback when the button has been held for a second.
void UIButton::CountHeldTime(double seconds) {
  if (isNewPress_) {
    isNewPress_ = false;  // this frame's time passed before the press
    return;
  }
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

// Called when the button has been added to the scene.
void UIButtonVariantA::Added() {
  UIButton::Added();
  const bool isRed = buttonColor == red;
  AddSkin(isRed ? "button_small_decorated_red1" : "button_small_decorated_green1", /*textSize=*/70);
}

// Called when the button has been added to the scene.
void UIButtonVariantB::Added() {
  UIButton::Added();
  AddSkin("button_small_decorated_red1", /*textSize=*/50);
}

// Adds the button's picture and its label.
void UIButtonVariantA::AddSkin(const char* picture, double textSize) {
  constexpr double labelWidth = 300, labelHeight = 100;  // the space between the button's ornaments
  make<runtime::Image>(game.texture(picture)).center();
  const auto style = runtime::TextField::Style::centered(textSize, labelWidth, labelHeight);
  runtime::TextField& label = AddText(buttonText, style);
  label.setPosition({-labelWidth / 2, -labelHeight / 2});
}

}  // namespace battle
