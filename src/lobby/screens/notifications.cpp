#include "lobby/screens/notifications.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "gui/gui.h"
#include "gui/symbol.h"
#include "gui/text_field.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "platform/static_config.h"

namespace lobby {

using gui::Symbol;
using runtime::Record;
using State = LobbyNotification::State;
namespace StaticConfig = platform::StaticConfig;

namespace {

// Shows the time until `end`, which is in seconds of the game clock.
void showTimer(const GameSession& session, Symbol& icon, double end) {
  const double seconds_left = end - session.clock.now();
  icon.textField("lbl_timer").setText(core::FormatClockTimeInterval(seconds_left * 1000));
}

State stateOfLottery(const GameSession& session) {
  const std::optional<double>& end = session.login->lottery_end_time;  // not set if there is no lottery
  const bool is_open = end && session.clock.now() <= *end;
  return is_open ? State::shown : State::hidden;
}

void updateLotteryIcon(const GameSession& session, Symbol& icon) {
  showTimer(session, icon, *session.login->lottery_end_time);
}

// The starter pack is offered to players of the lower leagues who haven't bought anything yet.
State stateOfStarterPack(const GameSession& session) {
  const User& user = session.user;
  const Record& prices = *session.server_vars.inapp_pricelist;
  const Record& products = runtime::member(prices, StaticConfig::STARTER_PACK_SKU_ID);
  const bool is_for_sale = !products.empty();
  const bool is_beginner = user.league() < LeagueType::MASTERS;
  const bool has_pack = user.inventoryGenericItem(StaticConfig::STARTER_PACK_SKU_ID);
  const bool is_offered = is_for_sale && is_beginner && !user.isDonator() && !has_pack;
  return is_offered ? State::shown : State::finished;
}

State stateOfFirstDuel(const GameSession& session) {
  const bool is_passed = session.user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL);
  return is_passed ? State::finished : State::shown;
}

// The chest can be opened when the time is over.
bool isSecretChestLocked(const GameSession& session) {
  return session.clock.now() <= *session.login->secret_chest_unlock_time;
}

State stateOfSecretChest(const GameSession& session) {
  const bool has_chest = session.login->secret_chest_unlock_time.has_value();
  if (!has_chest) return State::finished;
  return isSecretChestLocked(session) ? State::shown : State::urgent;
}

// Shows the time until the chest can be opened, and then an exclamation mark.
void updateSecretChestIcon(const GameSession& session, Symbol& icon) {
  const bool is_locked = isSecretChestLocked(session);
  icon.displayObject("wg_timer").visible = is_locked;
  icon.textField("lbl_timer").visible = is_locked;
  icon.displayObject("wg_exclamation").visible = !is_locked;
  if (is_locked) showTimer(session, icon, *session.login->secret_chest_unlock_time);
}

// The notification of a weekly event is hidden once the player has won everything. It only has priority while
// an attempt is possible, since it would hide others during the wait for the next one.
State stateOfWeeklyEvent(GameSession& session, const char* type) {
  const WeeklyEvent* event = session.active_weeklyevent();
  const bool is_active = event && event->type == type;
  if (!is_active) return State::finished;
  if (!session.user.canParticipateInEvent(type)) return State::hidden;
  return session.user.weeklyEventAttemptAllowed() ? State::urgent : State::shown;
}

void updateWeeklyEventIcon(GameSession& session, Symbol& icon) {
  const bool has_timer = icon.find("lbl_timer");
  if (has_timer) showTimer(session, icon, session.active_weeklyevent()->finish_time);
}

// Quests that don't depend on another one are rewarded with rating, except in the top league.
bool givesRating(const GameSession& session, const QuestTracker& quest) {
  const bool is_in_top_league = session.user.league() == LeagueType::TOP_LEAGUE;
  return !quest.depends_on && !is_in_top_league;
}

// Shows the quest's picture, its progress and the kind of its reward.
void fillQuestIcon(Symbol& icon, const QuestTracker& quest, bool gives_rating) {
  icon.displayObject("wg_exclamation").visible = quest.complete();
  const std::string progress = std::to_string(quest.progress);
  const std::string threshold = std::to_string(quest.threshold);
  icon.textField("lbl_progress").setText(progress + "/" + threshold);  // such as "2/5"
  for (const QuestType& type : QuestType::all_known) {
    icon.displayObject(type.mark).visible = type.id == quest.id;
  }

  icon.displayObject("wg_rating_icon").visible = gives_rating;
  icon.displayObject("wg_catalyst_icon").visible = !gives_rating && quest.catalysts_reward > 0;
  icon.displayObject("wg_coin_icon").visible = !gives_rating && quest.softcurrency_reward > 0;
  icon.displayObject("wg_emerald_icon").visible = !gives_rating && quest.hardcurrency_reward > 0;
}

// A quest appears when the reward of the quest that it depends on has been collected. It disappears when its
// own reward has been collected, or when the day ends.
State stateOfQuest(const GameSession& session, const std::string& id) {
  const auto& quests = session.login->daily_quests_tracker;
  const QuestTracker& quest = quests.at(id);
  const bool is_day_over = session.clock.now() >= session.login->next_day_time;
  if (quest.consumed() || is_day_over) return State::hidden;

  if (quest.depends_on) {
    const auto previous = quests.find(*quest.depends_on);
    const bool is_previous_over = previous != quests.end() && previous->second.consumed();
    if (!is_previous_over) return State::hidden;
  }
  return quest.complete() ? State::urgent : State::shown;
}

// Returns a function that fills the icon again when the quest's progress or reward has changed.
LobbyNotification::UpdateIcon questIconUpdater(const std::string& id) {
  constexpr std::int32_t nothing_shown = -1;
  return [id, shown_progress = nothing_shown, shows_rating = false](const GameSession& session,
                                                                    Symbol& icon) mutable {
    const QuestTracker& quest = session.login->daily_quests_tracker.at(id);
    const bool gives_rating = givesRating(session, quest);
    if (quest.progress == shown_progress && gives_rating == shows_rating) return;
    shown_progress = quest.progress;
    shows_rating = gives_rating;
    fillQuestIcon(icon, quest, gives_rating);
  };
}

// Returns true if the player can't have the lesson about the gold mine any more, even with enough coins.
bool isGoldMineLessonOver(const GameSession& session) {
  const bool is_passed = session.user.tutorialStagePassed(TutorialStages::STAGE_BUILD_MINE);
  const bool has_mine = session.user.inventoryBuilding(BuildingType::GOLDMINE);
  const bool is_for_sale = session.server_vars.shop_pricelist.contains(BuildingType::GOLDMINE);
  return is_passed || has_mine || !is_for_sale;
}

// Offers the lesson about the gold mine. `running_lesson` is the id of the current lesson or "".
State stateOfGoldMineLesson(const GameSession& session, const std::string& running_lesson) {
  const bool is_any_running = !running_lesson.empty();
  const bool is_other_running = is_any_running && running_lesson != TutorialStages::STAGE_BUILD_MINE;
  if (is_other_running) return State::hidden;  // only one can run at a time
  if (isGoldMineLessonOver(session)) return State::finished;
  return needsGoldMineLesson(session) ? State::shown : State::hidden;  // until the player has enough coins
}

}  // namespace

bool needsGoldMineLesson(const GameSession& session) {
  if (isGoldMineLessonOver(session)) return false;
  const std::uint32_t price = session.server_vars.shop_pricelist.at(BuildingType::GOLDMINE).price;
  return session.user.softCurrency() >= price;
}

std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery,
    std::function<std::string()> running_lesson) {
  std::vector<std::shared_ptr<LobbyNotification>> list;
  const auto add = [&](const std::string& id, const char* layout, LobbyNotification::GetState get_state,
                       LobbyNotification::UpdateIcon update_icon = {}) {
    list.push_back(std::make_shared<LobbyNotification>(gui, session, id, layout, std::move(get_state),
                                                       std::move(update_icon)));
  };
  if (with_lottery) add("lottery", "asset_mc_notification_lottery", stateOfLottery, updateLotteryIcon);
  add(StaticConfig::STARTER_PACK_SKU_ID, "asset_mc_notification_starterpack", stateOfStarterPack);
  add(TutorialStages::STAGE_FIRST_DUEL, "asset_mc_notification_tutor_duel", stateOfFirstDuel);
  const auto state_of_lesson = [running_lesson = std::move(running_lesson)](const GameSession& session) {
    return stateOfGoldMineLesson(session, running_lesson());
  };
  add(TutorialStages::STAGE_BUILD_MINE, "asset_mc_notification_tutor_build", state_of_lesson);
  add("secretchest", "asset_mc_notification_secretchest", stateOfSecretChest, updateSecretChestIcon);

  for (const auto& [id, quest] : session->login->daily_quests_tracker) {
    const auto state_of_quest = [id](const GameSession& session) { return stateOfQuest(session, id); };
    add(id, "asset_mc_notification_quest", state_of_quest, questIconUpdater(id));
  }
  const auto add_event = [&](const char* type, const char* layout) {
    const auto state_of_event = [type](GameSession& session) { return stateOfWeeklyEvent(session, type); };
    add(type, layout, state_of_event, updateWeeklyEventIcon);
  };
  add_event(WeeklyEventType::GOBLINS, "asset_mc_notification_goblins_event");
  add_event(WeeklyEventType::WARLOCK, "asset_mc_notification_warlock");
  return list;
}

}  // namespace lobby
