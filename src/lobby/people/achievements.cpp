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

static constexpr char popupTask[] = "achpopup";

Achievements::Achievements(Client& client) : client_(client) {
  client.navigator.showAchievements = [this](const User& player) { showAchievements(player); };
}

void Achievements::showAchievements(const User& player) {
  Dialog_Achievements& dialog = client_.dialogs.get<Dialog_Achievements>();
  client_.track.CustomEvent(Metric::VISIT_ACHIEMENTS);
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto fill = [this, &dialog, &player] {
    dialog.fillup(player, *client_.session,
                  [this](auto row_index, auto button_idx, const auto& reward_slots) {
                    collect(row_index, button_idx, reward_slots);
                  });
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Achievements::collect(std::uint32_t row_index, std::size_t button_idx,
                           const std::vector<std::uint32_t>& reward_slots) {
  client_.requests.modalCommand(
      "misc", "collect_achievement_reward", {{"row_index", row_index}, {"reward_slots", reward_slots}},
      [this, row_index, button_idx, reward_slots](const runtime::RecordPtr& answer) {
        if (!answer || answer->contains("error")) return;
        client_.gui.sounds.Play("win");
        User& user = client_.session->user;
        for (const std::uint32_t slot : reward_slots) {
          // Owning this item means that the reward has been collected.
          const InventorySKU* mark = client_.items.find(AchievementsSet::rewardID(row_index, slot));
          if (mark) user.putGenericItem(std::make_unique<InventoryItem>(*mark));
        }
        client_.requests.applyTotals(*answer);
        client_.dialogs.get<Dialog_Achievements>().disableRewardButton(button_idx);
        showCollectedResources(
            client_,
            client_.language.tr("Вы по праву заслужили эту награду за череду тяжких испытаний.",
                                "You have truly earned this prize."),
            ResourceType::EMERALDS, runtime::toUnsigned(runtime::member(*answer, "hardcurrency_gain")));
        client_.track.CustomEvent(Metric::GOT_ACHIEMENTS_REWARD);
      });
}

// New achievements

void Achievements::checkAndPopupLatestAchievements() {
  auto& queue = client_.session->achievement_popup_queue;
  const bool isLobbyVisible = client_.gui.displayList.container().visible;  // false during battles
  if (isLobbyVisible && !queue.empty() && !client_.loop.task.exists(popupTask)) {
    popup(runtime::takeFirst(queue));
  }
  addGrantedAchievements();
}

// Adds the achievements that the server has granted since the last call.
void Achievements::addGrantedAchievements() {
  GameSession& session = *client_.session;
  const std::uint32_t granted = session.latest_server_achmask;  // one bit for each achievement
  const std::uint32_t known = session.user.achievementsMask();
  if (granted == 0 || granted == known) return;
  session.user.adjustAchievements(granted);
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    const bool isNew = (granted & ~known) >> bit & 1;
    if (!isNew) continue;
    session.achievement_popup_queue.push_back(bit);
    client_.track.AchievementUnlock("ach_" + std::to_string(bit));
    if (client_.config.STEAM_APP != 0) {
      client_.launcher.currentAccount()->social_api->setAchievement(
          AchievementsSet::GetCategory(bit).Steam_id(AchievementsSet::GetTier(bit)));
    }
  }
  // Refills only the list of achievements. Refilling other dialogs would interrupt the opening of the booster
  // that has earned the achievement.
  if (client_.frame.modalDialog() == &client_.dialogs.get<Dialog_Achievements>()) client_.frame.refill();
}

void Achievements::popup(unsigned bit) {
  const auto popup = std::make_shared<AchievementPopup>(client_.gui);
  popup->fillup(bit, client_.session->server_vars);
  client_.gui.sounds.Play("income");
  slideIn(client_, popup,
          {.job = popupTask, .place = 0.05, .arrival_sec = 0.7, .stay_sec = 5.5, .departure_sec = 0.5});
}

}  // namespace lobby
