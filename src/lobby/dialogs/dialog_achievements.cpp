#include "lobby/dialogs/dialog_achievements.h"

#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/achievements_set.h"
#include "runtime/image.h"
#include "runtime/text.h"

namespace lobby {

static constexpr std::uint32_t columns = 4;
static constexpr int pageCount = AchievementsSet::all_categories.size() / columns;

Dialog_Achievements::Dialog_Achievements(Gui& gui)
    : Symbol(gui, "asset_dlg_achievements"),
      pages_(make<PageNavigationWidget>(gui, displayObject("wg_navigation_bar"), "asset_btn_navigation_mark",
                                        PageNavigationWidget::GenerateUniformPages(pageCount),
                                        PageNavigationWidget::Direction::vertical,
                                        [this](double, int page) { showPage(page); })) {
  for (std::uint32_t i = 0; i < rows_.size(); ++i) {
    rows_[i].btn_collect.onClick([this, i] {
      const std::uint32_t row = page_ * static_cast<std::uint32_t>(rows_.size()) + i;
      on_collect_click_fn_(row, i, rows_[i].uncollected);
    });
  }
}

void Dialog_Achievements::fillup(const User& player, const GameSession& session,
                                 Collect on_collect_click_fn) {
  player_ = &player;
  session_ = &session;
  on_collect_click_fn_ = std::move(on_collect_click_fn);
  pages_.showSamePageAs(&pages_);
}

void Dialog_Achievements::disableRewardButton(std::size_t button_idx) {
  rows_.at(button_idx).lbl_reward.setText("---");
  rows_[button_idx].btn_collect.setEnabled(false);
}

void Dialog_Achievements::showPage(std::uint32_t page) {
  page_ = page;
  const ServerVariables& variables = session_->server_vars;
  const bool isOwn = player_->qvuid() == session_->user.qvuid();
  for (std::uint32_t tier = 0; tier < rows_.size(); ++tier) {
    Row& row = rows_[tier];
    const std::uint32_t row_index = page * static_cast<std::uint32_t>(rows_.size()) + tier;
    row.lbl_category.setText(runtime::capitalized(gui.language.tr(AchievementsSet::row_titles[row_index])));
    row.uncollected.clear();
    for (std::uint32_t column = 0; column < columns; ++column) {
      const std::uint32_t category = page * columns + column;
      const AchievementCategory& achievement = AchievementsSet::all_categories[category];
      const bool isEarned = player_->achievementsMask() >> (3 * category + tier) & 1;
      Symbol& slot = *row.slots[column];
      TextField& lbl_condition = slot.child("lbl_condition");
      lbl_condition.setText(
          achievement.caption(gui.language, variables.achievement_thresholds.at(category)[tier]));
      constexpr double size = 84;
      const auto icon = std::make_shared<runtime::Image>(gui.picture(achievement.tier_icon(tier)));
      icon->setWidth(size);
      icon->setHeight(size);
      slot.displayObject("wg_earned").visible = isEarned;
      if (!isEarned) icon->filters.push_back(gui.looks.filter_desat100);
      slot.replaceChildUnder(icon, "icon", lbl_condition, (slot.bounds().width - size) / 2, 8);
      if (isEarned && isOwn && !player_->inventoryGenericItem(AchievementsSet::rewardID(row_index, column))) {
        row.uncollected.push_back(column);
      }
    }
    const auto& rewards = variables.ACHIEVEMENT_REWARDS;
    const std::uint32_t each = row_index < rewards.size() ? rewards[row_index] : 0;
    row.lbl_reward.setText(row.uncollected.empty() ? "---" : std::to_string(each * row.uncollected.size()));
    row.btn_collect.setEnabled(!row.uncollected.empty());
    row.btn_collect.alpha = isOwn ? 1 : 0.3;
  }
}

}  // namespace lobby
