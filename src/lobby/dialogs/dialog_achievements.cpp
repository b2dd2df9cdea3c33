#include "lobby/dialogs/dialog_achievements.h"

#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/achievements_set.h"
#include "runtime/image.h"
#include "runtime/text.h"

namespace lobby {

static constexpr int pageCount = AchievementsSet::all_categories.size() / AchievementsSet::COLUMNS;

Dialog_Achievements::Dialog_Achievements(Gui& gui)
    : Symbol(gui, "asset_dlg_achievements"),
      pages_(make<PageNavigationWidget>(gui, displayObject("wg_navigation_bar"), "asset_btn_navigation_mark",
                                        PageNavigationWidget::GenerateUniformPages(pageCount),
                                        PageNavigationWidget::Direction::vertical,
                                        [this](double, int page) { showPage(page); })) {
  for (std::uint32_t i = 0; i < rows_.size(); ++i) {
    Row& row = rows_[i];
    row.btn_collect.onClick([this, i, &row] { on_collect_click_fn_(row.row_index, i, row.uncollected); });
  }
}

void Dialog_Achievements::fillup(const User& player, const GameSession& session,
                                 Collect on_collect_click_fn) {
  player_ = &player;
  session_ = &session;
  on_collect_click_fn_ = std::move(on_collect_click_fn);
  pages_.showPageAgain();
}

void Dialog_Achievements::disableRewardButton(std::size_t button_idx) {
  rows_.at(button_idx).lbl_reward.setText("---");
  rows_[button_idx].btn_collect.setEnabled(false);
}

// Each page shows four categories side by side, and the three tiers of each category one below the other.
void Dialog_Achievements::showPage(std::uint32_t page) {
  const bool isOwn = player_->qvuid() == session_->user.qvuid();
  for (std::uint32_t tier = 0; tier < rows_.size(); ++tier) {
    Row& row = rows_[tier];
    row.row_index = page * AchievementsSet::TIERS + tier;
    const core::Text& row_title = AchievementsSet::row_titles[row.row_index];
    row.lbl_category.setText(runtime::capitalized(gui.language.tr(row_title)));  // such as "Pennants"
    row.uncollected.clear();
    for (std::uint32_t column = 0; column < AchievementsSet::COLUMNS; ++column) {
      const std::uint32_t category = page * AchievementsSet::COLUMNS + column;
      const std::uint32_t bit = AchievementsSet::bitOf(category, tier);
      const bool isEarned = player_->achievementsMask() >> bit & 1;
      fillupSlot(*row.slots[column], category, tier, isEarned);

      // Collecting a reward gives the player an item that marks it as collected.
      const bool isCollected = player_->inventoryGenericItem(AchievementsSet::rewardOf(bit));
      if (isEarned && isOwn && !isCollected) row.uncollected.push_back(column);
    }

    const std::uint32_t reward_of_each =
        ServerVariables::itemOrZero(session_->server_vars.ACHIEVEMENT_REWARDS, row.row_index);
    const bool isCollectable = !row.uncollected.empty();
    row.lbl_reward.setText(isCollectable ? std::to_string(reward_of_each * row.uncollected.size()) : "---");
    row.btn_collect.setEnabled(isCollectable);
    row.btn_collect.alpha = isOwn ? 1 : 0.3;
  }
}

void Dialog_Achievements::fillupSlot(Symbol& slot, std::uint32_t category, std::uint32_t tier,
                                     bool isEarned) {
  const AchievementCategory& achievement = AchievementsSet::all_categories[category];
  const std::uint32_t threshold = session_->server_vars.achievement_thresholds.at(category)[tier];
  TextField& lbl_condition = slot.child("lbl_condition");
  lbl_condition.setText(achievement.caption(gui.language, threshold));

  constexpr double size = 84, top = 8;
  const auto icon = std::make_shared<runtime::Image>(gui.picture(achievement.tier_icon(tier)));
  icon->setWidth(size);
  icon->setHeight(size);
  slot.displayObject("wg_earned").visible = isEarned;
  if (!isEarned) icon->filters.push_back(gui.looks.filter_desat100);
  slot.replaceChildUnder(icon, "icon", lbl_condition, (slot.bounds().width - size) / 2, top);
}

}  // namespace lobby
