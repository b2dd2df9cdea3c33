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
  const auto tracker = trackers.find(type);
  if (tracker == trackers.end() || tracker->second.consumed()) return;
  if (tracker->second.complete()) return consume(type);

  Dialog_QuestTracker& dialog = client_.dialogs.get<Dialog_QuestTracker>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto updateTimer = [this, &dialog, next_request_at = 0.]() mutable {
    const double now = client_.loop.clock.now();
    const LoginData& login = *client_.session->login;
    // The day has ended, but the server may begin the next one later. Asks for it every 2 seconds.
    if (login.waitsForNextDay() && now >= next_request_at) {
      constexpr double max_delay = 1;  // seconds; spreads the requests of all players
      client_.requests.renewSessionWhenFree(max_delay);
      next_request_at = now + 2;
    }
    dialog.update(/*seconds_left=*/login.next_day_time - now);
  };
  client_.track.CustomEvent(platform::Metric::VISIT_QUEST_TRACKER);
  client_.frame.showModalDialog(dialog,
                                {.fill = [this, type] { fillQuestTracker(type); }, .on_tick = updateTimer});
}

// Closes the dialog if the quest has been completed or has ended in the meantime.
void DailyQuests::fillQuestTracker(const std::string& type) {
  Dialog_QuestTracker& dialog = client_.dialogs.get<Dialog_QuestTracker>();
  const GameSession& session = *client_.session;
  const auto found = session.login->daily_quests_tracker.find(type);
  const bool is_running = found != session.login->daily_quests_tracker.end() && !found->second.complete();
  if (!is_running) return client_.frame.closeModalDialog(dialog);
  const QuestTracker& tracker = found->second;
  const bool is_in_top_league = session.user.league() == LeagueType::TOP_LEAGUE;
  const std::string resource = tracker.rewardResourceType();
  dialog.fillup(QuestType::Description(type, tracker.threshold, client_.language),
                session.user.withBonuses(resource, tracker.rewardAmount()), resource,
                /*rating_reward=*/is_in_top_league ? 0 : tracker.rating_reward, type);
}

void DailyQuests::consume(const std::string& type) {
  client_.requests.modalCommand(
      "misc", "consume_quest_reward", {{"id", type}}, [this, type](const runtime::RecordPtr& answer) {
        if (!answer || answer->contains("error")) return;
        const core::Language& language = client_.language;
        client_.gui.sounds.Play("victory");
        client_.gui.sounds.Play("income");
        GameSession& session = *client_.session;
        ++session.user.stats.quests_done;
        const auto tracker = session.login->daily_quests_tracker.find(type);
        if (tracker != session.login->daily_quests_tracker.end()) tracker->second.consume();
        client_.track.CustomEvent(platform::Metric::QUEST_CONSUMED);
        processAndShowQuestReward(
            client_, language.tr("КВЕСТ", "DAILY QUEST"),
            language.tr("Вы героически выполнили это задание и получаете заслуженную награду:",
                        "You've completed this quest with honor and get these rewards:"),
            *answer);
      });
}

}  // namespace lobby
