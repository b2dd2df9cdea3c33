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
  hasCalledLong_ = false;
  isNew_ = true;
  pressedSeconds_ = restedSeconds_ = 0;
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
  const bool wasHeld =
      std::exchange(hasCalledLong_, false) || (isPressed && delayedCallback && pressedSeconds_ > longestTap);
  isPressed = false;
  if (isBlocked || wasHeld || (isSwitchable && isTriggered && !calledByOther)) return;

  if (isTrigger) isTriggered = !isTriggered;
  const auto call = callback;  // copied, because the call may remove the button
  if (call && callCallback && (!isTrigger || isTriggered)) call();
}

void UIButton::Update(double seconds) {
  const bool moved = game.playerInput.MOUSE_DELTA != runtime::Point{};
  if ((!isPressed || moved) && scaleX > baseScale_ && !isFreezeSize) {
    setScale(std::max(baseScale_, scaleX - seconds));
    restedSeconds_ = 0;
  }
  // A new press isn't counted yet, because this frame's time passed before it.
  if (!isPressed || std::exchange(isNew_, false)) return;
  pressedSeconds_ += seconds;
  restedSeconds_ += seconds;
  if (restedSeconds_ < longPress) return;
  // A button without a long press stays pressed until it is released.
  isPressed = delayedCallback == nullptr;
  restedSeconds_ = 0;
  hasCalledLong_ = !isPressed;
  if (const auto call = delayedCallback) call();
}

// Labels

void UIButtonVariantA::Added() {
  UIButton::Added();
  AddSkin(buttonColor == 0xFF0000 ? "button_small_decorated_red1" : "button_small_decorated_green1", 70);
}

void UIButtonVariantB::Added() {
  UIButton::Added();
  AddSkin("button_small_decorated_red1", 50);
}

void UIButtonVariantA::AddSkin(const char* picture, double textSize) {
  constexpr double labelWidth = 300, labelHeight = 100;  // the space between the button's ornaments
  make<runtime::Image>(game.texture(picture)).center();
  AddText(buttonText, runtime::TextField::Style::centered(textSize, labelWidth, labelHeight))
      .setPosition({-labelWidth / 2, -labelHeight / 2});
}

}  // namespace battle
