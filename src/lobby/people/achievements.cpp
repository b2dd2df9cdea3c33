#include "lobby/people/achievements.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/enums.h"

namespace lobby {

using platform::Metric;

Achievements::Achievements(Client& client) : client_(client) {
  client.navigator.showAchievements = [this](const User& player) { showAchievements(player); };
}

void Achievements::showAchievements(const User& player) {
  Dialog_Achievements& dialog = client_.dialogs.get<Dialog_Achievements>();
  client_.track.CustomEvent(Metric::VISIT_ACHIEMENTS);
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto collect_rewards = [this](const Dialog_Achievements::Rewards& rewards) { collect(rewards); };
  const auto fill = [this, &dialog, &player, collect_rewards] {
    dialog.fillup(player, *client_.session, collect_rewards);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Achievements::collect(const Dialog_Achievements::Rewards& rewards) {
  const auto on_answer = [this, rewards](const runtime::RecordPtr& answer) {
    const bool is_collected = answer && !answer->contains("error");
    if (!is_collected) return;
    client_.gui.sounds.Play("win");
    markAsCollected(rewards);
    client_.requests.applyTotals(*answer);  // sets the player's emeralds
    client_.dialogs.get<Dialog_Achievements>().disableRewardButton(rewards.button_idx);
    showReward(*answer);
    client_.track.CustomEvent(Metric::GOT_ACHIEMENTS_REWARD);
  };
  client_.requests.modalCommand("misc", "collect_achievement_reward",
                                {{"row_index", rewards.row_index}, {"reward_slots", rewards.columns}},
                                on_answer);
}

// Players own an item for each reward that they have collected.
void Achievements::markAsCollected(const Dialog_Achievements::Rewards& rewards) {
  for (const std::uint32_t column : rewards.columns) {
    const InventorySKU* mark = client_.items.find(AchievementsSet::rewardAt(rewards.row_index, column));
    if (mark) client_.session->user.putGenericItem(std::make_unique<InventoryItem>(*mark));
  }
}

void Achievements::showReward(const runtime::Record& answer) {
  const std::uint32_t emeralds = runtime::toUnsigned(runtime::member(answer, "hardcurrency_gain"));
  const std::string_view text = client_.language.tr(
      "Вы по праву заслужили эту награду за череду тяжких испытаний.", "You have truly earned this prize.");
  showCollectedResources(client_, text, ResourceType::EMERALDS, emeralds);
}

}  // namespace lobby
