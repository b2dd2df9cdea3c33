// Small grey buttons all over the interface, for developers.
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

  static runtime::PicturePtr plate(int width, int height);

 private:
  std::string label_;
  const double textSize_;
  runtime::TextField* text_ = nullptr;
};

class DebugTools : public UIComponent {
 public:
  explicit DebugTools(Game& game) : UIComponent(game) {}
  void Added() override;
  void Removed() override;

 private:
  void AddEdgeButtons();
  void AddHudButtons();  // for the clock, the health of both sides, and passing
  void ToggleClock();
  void ForceTurn();

  DebugButton* clockButton_ = nullptr;
  bool isPaused_ = false;
};

}  // namespace battle
