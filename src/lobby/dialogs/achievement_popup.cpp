#include "lobby/dialogs/achievement_popup.h"

#include "gui/gui.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/server_variables.h"
#include "runtime/image.h"

namespace lobby {

void AchievementPopup::fillup(std::uint32_t bit, const ServerVariables& variables) {
  const AchievementCategory& category = AchievementsSet::GetCategory(bit);
  const std::uint32_t category_index = bit / AchievementsSet::TIERS;
  const std::uint32_t tier = AchievementsSet::GetTier(bit);
  const std::uint32_t threshold = variables.achievement_thresholds.at(category_index)[tier];
  lbl_name_.setText(gui.language.tr(category.tier_titles[tier]));
  lbl_condition_.setText(category.caption(gui.language, threshold));  // such as "5 DUELS"

  const auto icon = std::make_shared<runtime::Image>(gui.picture(category.tierIcon(tier)));
  replaceChild(icon, "icon", /*x=*/262, /*y=*/0);
}

}  // namespace lobby
