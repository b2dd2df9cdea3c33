#include "lobby/dialogs/achievement_popup.h"

#include "gui/gui.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/server_variables.h"
#include "runtime/image.h"

namespace lobby {

void AchievementPopup::fillup(std::uint32_t bit, const ServerVariables& variables) {
  const AchievementCategory& category = AchievementsSet::GetCategory(bit);
  const std::uint32_t tier = AchievementsSet::GetTier(bit);
  lbl_name_.setText(gui.language.tr(category.tier_titles[tier]));
  const std::uint32_t threshold = variables.achievement_thresholds.at(bit / AchievementsSet::TIERS)[tier];
  lbl_condition_.setText(category.caption(gui.language, threshold));
  constexpr double iconLeft = 262, iconTop = 0;
  const auto icon = std::make_shared<runtime::Image>(gui.picture(category.tier_icon(tier)));
  replaceChild(icon, "icon", iconLeft, iconTop);
}

}  // namespace lobby
