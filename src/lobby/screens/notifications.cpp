#include "lobby/screens/notifications.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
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

// Updates a notification's icon, and returns the notification's state. The icon is null until it is needed.
using UpdateIconAndGetState = std::function<State(GameSession& session, Symbol* icon)>;

class Notification final : public LobbyNotification {
 public:
  Notification(gui::Gui& gui, std::weak_ptr<GameSession> session, std::string id, std::string symbol,
               UpdateIconAndGetState update_icon_and_get_state)
      : gui_(gui),
        session_(std::move(session)),
        id_(std::move(id)),
        symbol_(std::move(symbol)),
        update_icon_and_get_state_(std::move(update_icon_and_get_state)) {}

  const std::string& id() const override { return id_; }

  // Called once a frame. Ignores the user, since the session also contains it.
  State evalState(User&) override {
    const std::shared_ptr<GameSession> session = session_.lock();
    if (!session) return State::finished;  // a login has replaced the session
    return update_icon_and_get_state_(*session, icon_.get());
  }

  // Returns the icon for the notification bar. The first call creates it.
  std::shared_ptr<runtime::DisplayObject> getIcon(unsigned /*width*/, unsigned height) override {
    if (icon_) return icon_;
    icon_ = std::make_shared<Symbol>(gui_, symbol_);
    constexpr double height_in_layout = 80;  // without the timer below the icon
    icon_->setScale(height / height_in_layout);
    icon_->setClickable(true);
    icon_->touchableChildren = false;

    const std::shared_ptr<GameSession> session = session_.lock();
    if (session) update_icon_and_get_state_(*session, icon_.get());  // fills the new icon
    return icon_;
  }

 private:
  gui::Gui& gui_;
  const std::weak_ptr<GameSession> session_;
  const std::string id_, symbol_;
  const UpdateIconAndGetState update_icon_and_get_state_;
  std::shared_ptr<Symbol> icon_;
};

// Shows the time until `end`, which is in seconds of the game clock. Does nothing if there is no icon yet.
void showTimer(const GameSession& session, Symbol* icon, double end) {
  if (!icon) return;
  const double seconds_left = end - session.clock.now();
  icon->textField("lbl_timer").setText(core::FormatClockTimeInterval(seconds_left * 1000));
}

State evaluateLottery(GameSession& session, Symbol* icon) {
  const std::optional<double>& end = session.login->lottery_end_time;  // not set if there is no lottery
  const bool is_open = end && session.clock.now() <= *end;
  if (!is_open) return State::hidden;
  showTimer(session, icon, *end);
  return State::shown;
}

// The starter pack is offered to players of the lower leagues who haven't bought anything yet.
State evaluateStarterPack(GameSession& session, Symbol*) {
  const User& user = session.user;
  const Record& prices = *session.server_vars.inapp_pricelist;
  const Record& products = runtime::member(prices, StaticConfig::STARTER_PACK_SKU_ID);
  const bool is_for_sale = !products.empty();
  const bool is_beginner = user.league() < LeagueType::MASTERS;
  const bool has_pack = user.inventoryGenericItem(StaticConfig::STARTER_PACK_SKU_ID);
  const bool is_offered = is_for_sale && is_beginner && !user.isDonator() && !has_pack;
  return is_offered ? State::shown : State::finished;
}

State evaluateFirstDuel(GameSession& session, Symbol*) {
  const bool is_passed = session.user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL);
  return is_passed ? State::finished : State::shown;
}

// The icon shows the time until the chest can be opened, and then an exclamation mark.
State evaluateSecretChest(GameSession& session, Symbol* icon) {
  const std::optional<double>& unlock_time = session.login->secret_chest_unlock_time;
  if (!unlock_time) return State::finished;  // there is no chest

  const bool is_locked = session.clock.now() <= *unlock_time;
  if (icon) {
    icon->displayObject("wg_timer").visible = is_locked;
    icon->textField("lbl_timer").visible = is_locked;
    icon->displayObject("wg_exclamation").visible = !is_locked;
    if (is_locked) showTimer(session, icon, *unlock_time);
  }
  return is_locked ? State::shown : State::urgent;
}

// `type` is a WeeklyEventType. Its notification is hidden while the player can't take part.
UpdateIconAndGetState weeklyEvent(const char* type) {
  return [type](GameSession& session, Symbol* icon) {
    const WeeklyEvent* event = session.active_weeklyevent();
    const bool is_active = event && event->type == type;
    if (!is_active) return State::finished;

    const bool has_timer = icon && icon->find("lbl_timer");
    if (has_timer) showTimer(session, icon, event->finish_time);
    const bool can_participate = session.user.canParticipateInEvent(type);
    return can_participate ? State::urgent : State::hidden;
  };
}

// Shows the quest's picture, its progress and the kind of its reward.
void updateQuestIcon(Symbol& icon, const std::string& id, const QuestTracker& quest) {
  icon.displayObject("wg_exclamation").visible = quest.complete();
  const std::string progress = std::to_string(quest.progress);
  const std::string threshold = std::to_string(quest.threshold);
  icon.textField("lbl_progress").setText(progress + "/" + threshold);  // such as "2/5"
  for (const QuestType& type : QuestType::all_known) {
    icon.displayObject(type.mark).visible = type.id == id;
  }

  // Quests that don't depend on another one are rewarded with rating.
  const bool gives_rating = !quest.depends_on;
  icon.displayObject("wg_rating_icon").visible = gives_rating;
  icon.displayObject("wg_catalyst_icon").visible = !gives_rating && quest.catalysts_reward > 0;
  icon.displayObject("wg_coin_icon").visible = !gives_rating && quest.softcurrency_reward > 0;
  icon.displayObject("wg_emerald_icon").visible = !gives_rating && quest.hardcurrency_reward > 0;
}

// A quest appears when the reward of the quest that it depends on has been collected. It disappears when its
// own reward has been collected, or when the day ends.
State stateOfQuest(const GameSession& session, const QuestTracker& quest) {
  const bool is_day_over = session.clock.now() >= session.login->next_day_time;
  if (quest.consumed() || is_day_over) return State::hidden;

  if (quest.depends_on) {
    const auto& quests = session.login->daily_quests_tracker;
    const auto previous = quests.find(*quest.depends_on);
    const bool is_previous_over = previous != quests.end() && previous->second.consumed();
    if (!is_previous_over) return State::hidden;
  }
  return quest.complete() ? State::urgent : State::shown;
}

// Returns the function that is called once a frame for the notification of this quest. It only updates the
// icon when the quest's progress has changed.
UpdateIconAndGetState dailyQuest(const std::string& id) {
  constexpr std::int32_t nothing_shown = -1;
  return [id, shown_progress = nothing_shown](GameSession& session, Symbol* icon) mutable {
    const QuestTracker& quest = session.login->daily_quests_tracker.at(id);
    const State state = stateOfQuest(session, quest);
    if (state == State::hidden) return state;

    const bool is_icon_outdated = icon && quest.progress != shown_progress;
    if (is_icon_outdated) {
      shown_progress = quest.progress;
      updateQuestIcon(*icon, id, quest);
    }
    return state;
  };
}

// Offers the lesson about the gold mine. `running_lesson` is the id of the current lesson or "". It is read
// again in each frame, so the string must exist as long as the notification.
UpdateIconAndGetState goldMineLesson(const std::string& running_lesson) {
  return [&running_lesson](GameSession& session, Symbol*) {
    const bool is_any_running = !running_lesson.empty();
    const bool is_other_running = is_any_running && running_lesson != TutorialStages::STAGE_BUILD_MINE;
    if (is_other_running) return State::hidden;  // only one can run at a time
    return needsGoldMineLesson(session) ? State::shown : State::finished;
  };
}

}  // namespace

bool needsGoldMineLesson(const GameSession& session) {
  const User& user = session.user;
  if (user.tutorialStagePassed(TutorialStages::STAGE_BUILD_MINE)) return false;
  const bool has_mine = user.inventoryBuilding(BuildingType::GOLDMINE);
  if (has_mine) return false;

  const auto& prices = session.server_vars.shop_pricelist;
  const auto price = prices.find(BuildingType::GOLDMINE);
  const bool is_for_sale = price != prices.end();
  return is_for_sale && user.softCurrency() >= price->second.price;
}

std::vector<std::shared_ptr<LobbyNotification>> lobbyNotifications(
    gui::Gui& gui, const std::shared_ptr<GameSession>& session, bool with_lottery,
    const std::string& lesson) {
  std::vector<std::shared_ptr<LobbyNotification>> list;
  const auto add = [&](const std::string& id, const char* symbol, UpdateIconAndGetState update) {
    list.push_back(std::make_shared<Notification>(gui, session, id, symbol, std::move(update)));
  };
  if (with_lottery) add("lottery", "asset_mc_notification_lottery", evaluateLottery);
  add(StaticConfig::STARTER_PACK_SKU_ID, "asset_mc_notification_starterpack", evaluateStarterPack);
  add(TutorialStages::STAGE_FIRST_DUEL, "asset_mc_notification_tutor_duel", evaluateFirstDuel);
  add(TutorialStages::STAGE_BUILD_MINE, "asset_mc_notification_tutor_build", goldMineLesson(lesson));
  add("secretchest", "asset_mc_notification_secretchest", evaluateSecretChest);
  for (const auto& [id, quest] : session->login->daily_quests_tracker) {
    add(id, "asset_mc_notification_quest", dailyQuest(id));
  }
  add(WeeklyEventType::GOBLINS, "asset_mc_notification_goblins_event", weeklyEvent(WeeklyEventType::GOBLINS));
  add(WeeklyEventType::WARLOCK, "asset_mc_notification_warlock", weeklyEvent(WeeklyEventType::WARLOCK));
  return list;
}

}  // namespace lobby
