// Announces a new achievement.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

struct ServerVariables;

class AchievementPopup : public Symbol {
 public:
  explicit AchievementPopup(Gui& gui) : Symbol(gui, "asset_mc_achievement_popup") {}
  // `bit` is the achievement's bit in the player's mask, see AchievementsSet.
  void fillup(std::uint32_t bit, const ServerVariables& variables);

 private:
  TextField& lbl_name_ = child("lbl_name");
  TextField& lbl_condition_ = child("lbl_condition");
};

}  // namespace lobby
