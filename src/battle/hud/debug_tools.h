// Small grey buttons all over the interface, for developers. `GUI::CreateDebug` adds them.
#pragma once

#include "battle/board/ui_button.h"

namespace battle {

// Grey with a white label
class DebugButton : public UIButton {
 public:
  DebugButton(Game& game, runtime::Point place, runtime::PicturePtr picture, std::string label,
              double textSize, std::function<void()> press);
  void SetLabel(const std::string& label);
  void Added() override;

  static runtime::PicturePtr plate(int width, int height);  // a grey rectangle, to be used as the picture

 private:
  std::string label_;
  const double textSize_;
  runtime::TextField* text_ = nullptr;
};

class DebugTools : public UIComponent {
 public:
  explicit DebugTools(Game& game) : UIComponent(game) {}
  void Added() override;

 private:
  void AddEdgeButtons();
  void AddHudButtons();  // for the clock, the health of both sides, and passing
  DebugButton* AddButtonTo(UIComponent* part, runtime::Point place, const char* label,
                           std::function<void()> press, int size = 30);
  void ToggleClock();
  void ForceTurn();

  DebugButton* clockButton_ = nullptr;
  bool isPaused_ = false;
  double freeEdgeY_ = 500;  // where the left edge of the screen has room for the next button
};

}  // namespace battle
