// The counter of the power trial, at the upper edge of the screen.
#pragma once

#include "battle/board/ui_component.h"

namespace battle {

class UICounter : public UIComponent {
 public:
  UICounter(Game& game, double x, double y);

  void Increase();  // counts another defeated enemy

  void Added() override;
  void StageResized() override;

 private:
  void ShowValue();

  int value_ = 0;
  runtime::TextField* text_ = nullptr;
};

}  // namespace battle
