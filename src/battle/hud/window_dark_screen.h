// Darkens the battle while a special card is shown in front of it.
#pragma once

#include "battle/board/ui_component.h"

namespace battle {

class WindowDarkScreen : public Window {
 public:
  explicit WindowDarkScreen(Game& game);
  void Close();  // fades out, then closes

  void Added() override;
  void Update(double seconds) override;
  bool HitTest(int mx, int my) const override;  // false where another window takes the tap

 private:
  bool isClosing_ = false;
};

}  // namespace battle
