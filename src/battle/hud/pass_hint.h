// Points out the Pass button when it becomes available, by a short glow and a notice that rises and fades.
#pragma once

#include "battle/board/ui_component.h"

namespace battle {

class PassHint : public UIComponent {
 public:
  PassHint(Game& game, const UIComponent& button);

  void Show();

  void Added() override;
  void Update(double seconds) override;

 private:
  void AddGlow();
  void AddNotice();

  const double buttonWidth_, buttonHeight_;
  runtime::Image* glow_ = nullptr;
  runtime::Container* notice_ = nullptr;
  double secondsUntilNoticeRises_ = 0;
};

}  // namespace battle
