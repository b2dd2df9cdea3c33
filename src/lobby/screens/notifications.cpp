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

// Updates a notification's icon, which is null until it is needed, and returns the notification's state
using UpdateIconAndGetState = std::function<State(GameSession& session, Symbol* icon)>;

class Notification final : public LobbyNotification {
 public:
  Notification(gui::Gui& gui, std::weak_ptr<GameSession> session, std::string id, std::string symbol,
               UpdateIconAndGetState updateIconAndGetState)
      : gui_(gui),
        session_(std::move(session)),
        id_(std::move(id)),
        symbol_(std::move(symbol)),
        updateIconAndGetState_(std::move(updateIconAndGetState)) {}

  const std::string& id() const override { return id_; }

  State evalState(User&) override {  // the session also contains the user
    const auto session = session_.lock();
    const bool hasSessionEnded = !session;
    return hasSessionEnded ? State::finished : updateIconAndGetState_(*session, icon_.get());
  }

  std::shared_ptr<runtime::DisplayObject> getIcon(unsigned, unsigned height) override {
    if (!icon_) {
      icon_ = std::make_shared<Symbol>(gui_, symbol_);
      icon_->setScale(height / 80.0);  // 80 is the icon's height without the timer below it
      icon_->setClickable(true);
      icon_->touchableChildren = false;
      if (const auto session = session_.lock()) updateIconAndGetState_(*session, icon_.get());
    }
    return icon_;
  }

 private:
  gui::Gui& gui_;
  const std::weak_ptr<GameSession> session_;
  const std::string id_, symbol_;
  const UpdateIconAndGetState updateIconAndGetState_;
  std::shared_ptr<Symbol> icon_;
};

void showTimer(const GameSession& session, Symbol* icon, double end) {
  if (icon)
    icon->textField("lbl_timer").setText(core::FormatClockTimeInterval((end - session.clock.now()) * 1000));
}

State evaluateLottery(GameSession& session, Symbol* icon) {
  const auto& end = session.login->lottery_end_time;
  const bool isOpen = end && session.clock.now() <= *end;
  if (!isOpen) return State::hidden;
  showTimer(session, icon, *end);
  return State::shown;
}

State evaluateStarterPack(GameSession& session, Symbol*) {
  const User& user = session.user;
  const Record& products =
      runtime::member(*session.server_vars.inapp_pricelist, StaticConfig::STARTER_PACK_SKU_ID);
  const bool isOffered = user.league() < LeagueType::MASTERS && !user.isDonator() && !products.empty() &&
                         !user.inventoryGenericItem(StaticConfig::STARTER_PACK_SKU_ID);
  return isOffered ? State::shown : State::finished;
}

State evaluateFirstDuel(GameSession& session, Symbol*) {
  return session.user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL) ? State::finished : State::shown;
}

State evaluateSecretChest(GameSession& session, Symbol* icon) {
  const auto& unlockTime = session.login->secret_chest_unlock_time;
  if (!unlockTime) return State::finished;
  const bool isLocked = session.clock.now() <= *unlockTime;
  if (icon) {
    icon->displayObject("wg_timer").visible = isLocked;
    icon->textField("lbl_timer").visible = isLocked;
    icon->displayObject("wg_exclamation").visible = !isLocked;
    if (isLocked) showTimer(session, icon, *unlockTime);
  }
  return isLocked ? State::shown : State::urgent;
}

UpdateIconAndGetState weeklyEvent(const char* type) {
  return [type](GameSession& session, Symbol* icon) {
    const WeeklyEvent* event = session.active_weeklyevent();
    if (!event || event->type != type) return State::finished;
    if (icon && icon->find("lbl_timer")) showTimer(session, icon, event->finish_time);
    return session.user.canParticipateInEvent(type) ? State::urgent : State::hidden;
  };
}

void updateQuestIcon(Symbol& icon, const std::string& id, const QuestTracker& quest) {
  icon.displayObject("wg_exclamation").visible = quest.complete();
  icon.textField("lbl_progress")
      .setText(std::to_string(quest.progress) + "/" + std::to_string(quest.threshold));
  for (const QuestType& type : QuestType::all_known) {
    icon.displayObject(type.mark).visible = type.id == id;
  }

  // Quests that don't depend on another one are rewarded with rating.
  const bool givesRating = !quest.depends_on;
  icon.displayObject("wg_rating_icon").visible = givesRating;
  icon.displayObject("wg_catalyst_icon").visible = !givesRating && quest.catalysts_reward > 0;
  icon.displayObject("wg_coin_icon").visible = !givesRating && quest.softcurrency_reward > 0;
  icon.displayObject("wg_emerald_icon").visible = !givesRating && quest.hardcurrency_reward > 0;
}

// A quest appears when the reward of the quest that it depends on has been collected.
UpdateIconAndGetState dailyQuest(const std::string& id) {
  return [id, shownProgress = -1](GameSession& session, Symbol* icon) mutable {
    const auto& quests = session.login->daily_quests_tracker;
    const QuestTracker& quest = quests.at(id);
    const bool isOver = quest.consumed() || session.clock.now() >= session.login->next_day_time;
    if (isOver) return State::hidden;
    if (quest.depends_on) {
      const auto previous = quests.find(*quest.depends_on);
      const bool isPreviousOver = previous != quests.end() && previous->second.consumed();
      if (!isPreviousOver) return State::hidden;
    }

    if (icon && quest.progress != shownProgress) {
      shownProgress = quest.progress;
      updateQuestIcon(*icon, id, quest);
    }
    return quest.complete() ? State::urgent : State::shown;
  };
}

}  // namespace

bool needsGoldMineLesson(const GameSession& session) {
  const User& user = session.user;
  if (user.tutorialStagePassed(TutorialStages::STAGE_BUILD_MINE)) return false;
  if (user.inventoryBuilding(BuildingType::GOLDMINE)) return false;
  const auto& prices = session.server_vars.shop_pricelist;
  const auto price = prices.find(BuildingType::GOLDMINE);
  return price != prices.end() && user.softCurrency() >= price->second.price;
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
  add(TutorialStages::STAGE_BUILD_MINE, "asset_mc_notification_tutor_build",
      [&lesson](GameSession& session, Symbol*) {
        const bool isOtherLessonRunning = !lesson.empty() && lesson != TutorialStages::STAGE_BUILD_MINE;
        if (isOtherLessonRunning) return State::hidden;  // only one can run at a time
        return needsGoldMineLesson(session) ? State::shown : State::finished;
      });
  add("secretchest", "asset_mc_notification_secretchest", evaluateSecretChest);
  for (const auto& [id, quest] : session->login->daily_quests_tracker) {
    add(id, "asset_mc_notification_quest", dailyQuest(id));
  }
  add(WeeklyEventType::GOBLINS, "asset_mc_notification_goblins_event", weeklyEvent(WeeklyEventType::GOBLINS));
  add(WeeklyEventType::WARLOCK, "asset_mc_notification_warlock", weeklyEvent(WeeklyEventType::WARLOCK));
  return list;
}

}  // namespace lobby
