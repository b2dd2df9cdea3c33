// A skill that changes the whole board: its icon at the top of the screen, and the hint that describes it.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/hud/ui_hint.h"

namespace battle {

struct CardInfo;

// Pulses. A tap shows the hint.
class UIGlobalIcon : public UIButton {
 public:
  UIGlobalIcon(Game& game, const CardInfo& card);
  const CardInfo& card;  // the card that has the skill

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;
};

class UIGlobalEffectHint : public UIHint {
 public:
  explicit UIGlobalEffectHint(Game& game) : UIHint(game) {}
  void Show(UIGlobalIcon& icon);
  UIGlobalIcon* target() const { return target_; }  // null once the hint has faded out

 private:
  bool FollowTarget() override;
  void OnFadedOut() override { target_ = nullptr; }

  UIGlobalIcon* target_ = nullptr;
};

}  // namespace battle
