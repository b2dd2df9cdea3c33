#include "lobby/people/achievements.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/achievement_popup.h"
#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/popup.h"
#include "lobby/rewards.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"

namespace lobby {

using platform::Metric;

static constexpr char popup_task[] = "achpopup";

Achievements::Achievements(Client& client) : client_(client) {
  client.navigator.showAchievements = [this](const User& player) { showAchievements(player); };
}

void Achievements::showAchievements(const User& player) {
  Dialog_Achievements& dialog = client_.dialogs.get<Dialog_Achievements>();
  client_.track.CustomEvent(Metric::VISIT_ACHIEMENTS);
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const Dialog_Achievements::Collect collect_rewards = [this](
                                                           std::uint32_t row_index, std::size_t button_idx,
                                                           const std::vector<std::uint32_t>& reward_slots) {
    collect(row_index, button_idx, reward_slots);
  };
  const auto fill = [this, &dialog, &player, collect_rewards] {
    dialog.fillup(player, *client_.session, collect_rewards);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

// Collects rewards from one row of the dialog. `reward_slots` are the columns whose rewards the player hasn't
// collected yet, and `button_idx` is the index of the row's button.
void Achievements::collect(std::uint32_t row_index, std::size_t button_idx,
                           const std::vector<std::uint32_t>& reward_slots) {
  const auto on_answer = [this, row_index, button_idx, reward_slots](const runtime::RecordPtr& answer) {
    const bool is_collected = answer && !answer->contains("error");
    if (!is_collected) return;
    client_.gui.sounds.Play("win");
    markAsCollected(row_index, reward_slots);
    client_.requests.applyTotals(*answer);  // sets the player's emeralds
    client_.dialogs.get<Dialog_Achievements>().disableRewardButton(button_idx);
    showReward(*answer);
    client_.track.CustomEvent(Metric::GOT_ACHIEMENTS_REWARD);
  };
  client_.requests.modalCommand("misc", "collect_achievement_reward",
                                {{"row_index", row_index}, {"reward_slots", reward_slots}}, on_answer);
}

// Players own an item for each reward that they have collected.
void Achievements::markAsCollected(std::uint32_t row, const std::vector<std::uint32_t>& columns) {
  for (const std::uint32_t column : columns) {
    const InventorySKU* mark = client_.items.find(AchievementsSet::rewardID(row, column));
    if (mark) client_.session->user.putGenericItem(std::make_unique<InventoryItem>(*mark));
  }
}

void Achievements::showReward(const runtime::Record& answer) {
  const std::uint32_t emeralds = runtime::toUnsigned(runtime::member(answer, "hardcurrency_gain"));
  const std::string_view text = client_.language.tr(
      "Вы по праву заслужили эту награду за череду тяжких испытаний.", "You have truly earned this prize.");
  showCollectedResources(client_, text, ResourceType::EMERALDS, emeralds);
}

// New achievements

void Achievements::checkAndPopupLatestAchievements() {
  std::deque<std::uint32_t>& queue = client_.session->achievement_popup_queue;
  const bool is_lobby_visible = client_.gui.displayList.container().visible;  // false during battles
  const bool is_popup_visible = client_.loop.task.exists(popup_task);
  const bool can_show_next = is_lobby_visible && !is_popup_visible;
  if (can_show_next && !queue.empty()) popup(runtime::takeFirst(queue));
  addGrantedAchievements();
}

// Adds the achievements that the server has granted since the last call.
void Achievements::addGrantedAchievements() {
  GameSession& session = *client_.session;
  // Both masks have one bit for each achievement.
  const std::uint32_t granted = session.latest_server_achmask;  // 0 if the server has sent none yet
  const std::uint32_t known = session.user.achievementsMask();
  if (granted == 0 || granted == known) return;
  session.user.adjustAchievements(granted);
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    const std::uint32_t mask = 1U << bit;
    const bool is_new = (granted & mask) && !(known & mask);
    if (is_new) announceAchievement(bit);
  }

  // Refills only the list of achievements. Refilling other dialogs would interrupt the opening of the booster
  // that has earned the achievement.
  const bool is_list_open = client_.frame.modalDialog() == &client_.dialogs.get<Dialog_Achievements>();
  if (is_list_open) client_.frame.refill();
}

// Queues the achievement's popup, and reports the achievement to analytics and Steam.
void Achievements::announceAchievement(std::uint32_t bit) {
  client_.session->achievement_popup_queue.push_back(bit);
  client_.track.AchievementUnlock("ach_" + std::to_string(bit));
  const bool is_steam_build = client_.config.STEAM_APP != 0;
  if (!is_steam_build) return;
  const AchievementCategory& category = AchievementsSet::GetCategory(bit);
  const std::string steam_id = category.Steam_id(AchievementsSet::GetTier(bit));  // "ACH_GATHERER_1"
  client_.launcher.currentAccount()->social_api->setAchievement(steam_id);
}

// Shows an achievement for some seconds. It slides in and out.
void Achievements::popup(unsigned bit) {
  const auto popup = std::make_shared<AchievementPopup>(client_.gui);
  popup->fillup(bit, client_.session->server_vars);
  client_.gui.sounds.Play("income");
  slideIn(client_, popup,
          {.job = popup_task, .place = 0.05, .arrival_sec = 0.7, .stay_sec = 5.5, .departure_sec = 0.5});
}

}  // namespace lobby
