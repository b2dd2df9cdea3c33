#include "lobby/events/daily_quests.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"

namespace lobby {

DailyQuests::DailyQuests(Client& client) : client_(client) {
  client.navigator.showQuestTracker = [this](const std::string& type) { showQuestTracker(type); };
}

void DailyQuests::showQuestTracker(const std::string& type) {
  const auto& trackers = client_.session->login->daily_quests_tracker;
  const auto found = trackers.find(type);
  if (found == trackers.end()) return;
  const QuestTracker& tracker = found->second;
  if (tracker.consumed()) return;  // the reward has been collected already
  if (tracker.complete()) {
    collectReward(type);
  } else {
    showTask(type);
  }
}

// The task

// Shows what the quest requires, its reward, and the time that is left.
void DailyQuests::showTask(const std::string& type) {
  Dialog_QuestTracker& dialog = client_.dialogs.get<Dialog_QuestTracker>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  next_request_at_ = 0;  // at once
  client_.track.CustomEvent(platform::Metric::VISIT_QUEST_TRACKER);
  client_.frame.showModalDialog(
      dialog, {.fill = [this, type] { fillTask(type); }, .onTick = [this] { updateTimer(); }});
}

// Called when the dialog opens, and when the server has sent newer data of the player. Closes the dialog if
// the quest has been completed or has ended in the meantime.
void DailyQuests::fillTask(const std::string& type) {
  Dialog_QuestTracker& dialog = client_.dialogs.get<Dialog_QuestTracker>();
  const GameSession& session = *client_.session;
  const auto& trackers = session.login->daily_quests_tracker;
  const auto found = trackers.find(type);
  const bool is_running = found != trackers.end() && !found->second.complete();
  if (!is_running) return client_.frame.closeModalDialog(dialog);

  const QuestTracker& tracker = found->second;
  const std::string task = QuestType::Description(type, tracker.threshold, client_.language);
  QuestGain gain;
  gain.reward_type = tracker.rewardResourceType();
  gain.reward = session.user.withBonuses(gain.reward_type, tracker.rewardAmount());
  // Quests don't increase the rating in the top league.
  const bool is_in_top_league = session.user.league() == LeagueType::TOP_LEAGUE;
  if (!is_in_top_league) gain.rating_reward = tracker.rating_reward;
  dialog.fillup(*QuestType::find(type), task, gain);
}

// Called in each frame while the task is shown.
void DailyQuests::updateTimer() {
  const double now = client_.loop.clock.now();
  const LoginData& login = *client_.session->login;
  // The day has ended, but the server may begin the next one later.
  const bool is_request_due = login.waitsForNextDay() && now >= next_request_at_;
  if (is_request_due) requestNextDay();
  const double seconds_left = login.next_day_time - now;
  client_.dialogs.get<Dialog_QuestTracker>().update(seconds_left);
}

void DailyQuests::requestNextDay() {
  constexpr double max_delay = 1;  // seconds; spreads the requests of all players
  client_.requests.renewSessionWhenFree(max_delay);
  constexpr double interval = 2;  // seconds
  next_request_at_ = client_.loop.clock.now() + interval;
}

// The reward

void DailyQuests::collectReward(const std::string& type) {
  const auto on_answer = [this, type](const runtime::RecordPtr& answer) {
    const bool is_collected = answer && !answer->contains("error");
    if (is_collected) showReward(type, *answer);
  };
  client_.requests.modalCommand("misc", "consume_quest_reward", {{"id", type}}, on_answer);
}

// Called when the server has paid the reward. `answer` contains what the player has gained.
void DailyQuests::showReward(const std::string& type, const runtime::Record& answer) {
  client_.gui.sounds.Play("victory");
  client_.gui.sounds.Play("income");
  GameSession& session = *client_.session;
  ++session.user.stats.quests_done;
  auto& trackers = session.login->daily_quests_tracker;
  const auto tracker = trackers.find(type);
  if (tracker != trackers.end()) tracker->second.consume();  // marks the reward as collected
  client_.track.CustomEvent(platform::Metric::QUEST_CONSUMED);

  const core::Language& language = client_.language;
  const std::string_view title = language.tr("КВЕСТ", "DAILY QUEST");
  const std::string_view text =
      language.tr("Вы героически выполнили это задание и получаете заслуженную награду:",
                  "You've completed this quest with honor and get these rewards:");
  processAndShowQuestReward(client_, title, text, answer);
}

}  // namespace lobby
