// Buttons. Cards are buttons, too.
#pragma once

#include <functional>
#include <string>

#include "battle/board/ui_component.h"
#include "runtime/image.h"

namespace battle {

class UIButton : public UIComponent {
 public:
  explicit UIButton(Game& game, double x = 0, double y = 0, runtime::TexturePtr texture = nullptr);

  std::function<void()> callback;         // called when the button is released with the finger still over it
  std::function<void()> delayedCallback;  // called when the button has been held for a second
  runtime::Image* image = nullptr;
  bool isPressed = false;
  // A trigger is switched on and off by taps, and only calls `callback` when it is switched on. A switchable
  // one is a radio button: only another button can switch it off. No button uses this yet.
  bool isTrigger = false, isTriggered = false, isSwitchable = false;
  bool isFreezeSize = false;  // keeps an enlarged button from shrinking back to its usual size
  bool isBlocked = false;     // the button does nothing, but still catches touches

  void Pressed() override;
  void LetGo(bool overIt) override;
  // Does what a tap does, unless the button was held for too long. If `callCallback` is false, only the
  // switch changes. `byOtherButton`: another radio button was switched on, so this one goes off.
  void Released(bool callCallback = true, bool byOtherButton = false);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void CountHeldTime(double seconds);

  runtime::TexturePtr texture_;
  double baseScale_ = 1;     // the scale while the button isn't pressed
  bool isNewPress_ = false;  // the press began after the last frame
  // Time since the press began, and since the finger last moved
  double pressedSeconds_ = 0, heldStillSeconds_ = 0;
  bool wasLongPress_ = false;  // a long press was handled, so the release does nothing
};

// A green or red button with a label. Set the label before adding the button.
class UIButtonVariantA : public UIButton {
 public:
  using UIButton::UIButton;
  runtime::Rgb buttonColor = 0xFFFFFF;  // 0xFF0000 for red, anything else for green
  std::string buttonText;

  void Added() override;

 protected:
  void AddSkin(const char* picture, double textSize);
};

// A button with room for a longer label, for windows that have only one button
class UIButtonVariantB : public UIButtonVariantA {
 public:
  using UIButtonVariantA::UIButtonVariantA;
  void Added() override;
};

}  // namespace battle
