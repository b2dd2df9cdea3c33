// Something to press. Cards are buttons too.
#pragma once

#include <functional>

#include "battle/hud/ui_component.h"
#include "runtime/image.h"

namespace battle {

class UIButton : public UIComponent {
 public:
  explicit UIButton(Game& game, double x = 0, double y = 0, runtime::TexturePtr texture = nullptr);

  std::function<void()> callback;         // on a release over the button
  std::function<void()> delayedCallback;  // while it is held, on the 61st frame
  runtime::Image* image = nullptr;
  bool isPressed = false;
  bool isTrigger = false, isTriggered = false, isSwitchable = false;
  bool isFreezeSize = false;

  virtual void Pressed();
  void Released(bool callCallback = true, bool calledByOther = false);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  runtime::TexturePtr texture_;
  double baseScale_ = 1;
  int pressedFrames_ = 0;
  double pressedSeconds_ = 0;
};

}  // namespace battle
