#include "lobby/dialogs/dialog_achievements.h"

#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/achievements_set.h"
#include "runtime/image.h"
#include "runtime/text.h"

namespace lobby {

static constexpr int page_count = AchievementsSet::all_categories.size() / AchievementsSet::COLUMNS;

Dialog_Achievements::Dialog_Achievements(Gui& gui)
    : Symbol(gui, "asset_dlg_achievements"),
      pages_(make<PageNavigationWidget>(gui, displayObject("wg_navigation_bar"), "asset_btn_navigation_mark",
                                        PageNavigationWidget::GenerateUniformPages(page_count),
                                        PageNavigationWidget::Direction::vertical,
                                        [this](double /*value*/, int page) { showPage(page); })) {
  for (std::size_t i = 0; i < rows_.size(); ++i) {
    Row& row = rows_[i];
    row.uncollected.button_idx = i;
    row.btn_collect.onClick([this, &row] { on_collect_click_fn_(row.uncollected); });
  }
}

void Dialog_Achievements::fillup(const User& player, const GameSession& session,
                                 Collect on_collect_click_fn) {
  player_ = &player;
  session_ = &session;
  on_collect_click_fn_ = std::move(on_collect_click_fn);

  // If the dialog is open already, such as after a reward was collected, the player stays on the same page.
  const bool is_opening = !stage();
  const int page = is_opening ? firstPageWithReward() : pages_.pageOnStage();
  pages_.open(page);  // calls showPage
}

bool Dialog_Achievements::isOwn() const { return player_->qvuid() == session_->user.qvuid(); }

// Returns the first page on which the player can collect a reward, or page 0 if there is no reward.
int Dialog_Achievements::firstPageWithReward() const {
  const std::optional<std::uint32_t> achievement = player_->firstUnreceivedAchievement();
  if (!isOwn() || !achievement) return 0;
  constexpr std::uint32_t achievements_per_page = AchievementsSet::COLUMNS * AchievementsSet::TIERS;
  return static_cast<int>(*achievement / achievements_per_page);
}

void Dialog_Achievements::disableRewardButton(std::size_t button_idx) {
  Row& row = rows_.at(button_idx);
  row.lbl_reward.setText("---");
  row.btn_collect.setEnabled(false);
}

// Called when the dialog opens, and when the player selects a page. Each page shows four categories side by
// side, and the three tiers of each category one below the other.
void Dialog_Achievements::showPage(std::uint32_t page) {
  for (std::uint32_t tier = 0; tier < rows_.size(); ++tier) showRow(page, tier);
}

// Shows the achievements of one tier: a column for each of the page's four categories.
void Dialog_Achievements::showRow(std::uint32_t page, std::uint32_t tier) {
  Row& row = rows_[tier];
  Rewards& uncollected = row.uncollected;
  uncollected.row_index = page * AchievementsSet::TIERS + tier;
  const core::Text& row_title = AchievementsSet::row_titles[uncollected.row_index];
  row.lbl_category.setText(runtime::capitalized(gui.language.tr(row_title)));  // such as "Pennants"

  const bool is_own = isOwn();
  uncollected.columns.clear();
  for (std::uint32_t column = 0; column < AchievementsSet::COLUMNS; ++column) {
    const std::uint32_t category = page * AchievementsSet::COLUMNS + column;
    const std::uint32_t bit = AchievementsSet::bitOf(category, tier);
    const bool is_earned = (player_->achievementsMask() >> bit) & 1;
    fillupSlot(*row.slots[column], category, tier, is_earned);

    // Collecting a reward gives the player an item that marks it as collected.
    const bool is_collected = player_->inventoryGenericItem(AchievementsSet::rewardOf(bit));
    if (is_earned && is_own && !is_collected) uncollected.columns.push_back(column);
  }
  showReward(row);
  row.btn_collect.alpha = is_own ? 1 : 0.3;
}

// Shows how many emeralds the player can collect from the row.
void Dialog_Achievements::showReward(Row& row) {
  const Rewards& uncollected = row.uncollected;
  const bool is_collectable = !uncollected.columns.empty();
  row.btn_collect.setEnabled(is_collectable);
  if (is_collectable) {
    const std::vector<std::uint32_t>& rewards = session_->server_vars.ACHIEVEMENT_REWARDS;  // by row
    const std::uint32_t reward_of_each = ServerVariables::itemOrZero(rewards, uncollected.row_index);
    row.lbl_reward.setText(std::to_string(reward_of_each * uncollected.columns.size()));
  } else {
    row.lbl_reward.setText("---");
  }
}

// Shows an achievement: an icon, and below it what the player has to do. The icon is grey until it is earned.
void Dialog_Achievements::fillupSlot(Symbol& slot, std::uint32_t category, std::uint32_t tier,
                                     bool is_earned) {
  const AchievementCategory& achievement = AchievementsSet::all_categories[category];
  const std::uint32_t threshold = session_->server_vars.achievement_thresholds.at(category)[tier];
  TextField& lbl_condition = slot.child("lbl_condition");
  lbl_condition.setText(achievement.caption(gui.language, threshold));  // such as "5 DUELS"
  slot.displayObject("wg_earned").visible = is_earned;

  constexpr double icon_size = 84;
  const auto icon = std::make_shared<runtime::Image>(gui.picture(achievement.tierIcon(tier)));
  icon->setWidth(icon_size);
  icon->setHeight(icon_size);
  if (!is_earned) icon->filters.push_back(gui.looks.filter_desat100);
  const double left = (slot.bounds().width - icon_size) / 2;
  slot.replaceChildUnder(icon, "icon", lbl_condition, left, /*y=*/8);
}

}  // namespace lobby
