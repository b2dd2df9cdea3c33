#include "lobby/start/startup_checklist.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "core/durations.h"
#include "lobby/battles/duels.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/events/daily_bonus.h"
#include "lobby/people/key_gifts.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/shop/store_purchases.h"
#include "runtime/lists.h"

namespace lobby {

void StartupChecklist::dealWithStartupParams() {
  using Self = StartupChecklist;
  // The checks in their order. Each calls `next` when the player has dealt with what it shows.
  checks_ = {&Self::checkBan,        &Self::checkKeyRequest,       &Self::checkKeysReceived,
             &Self::checkDailyBonus, &Self::checkStoreTransaction, &Self::checkTutorial,
             &Self::checkLastDuel};
  next();
}

// Runs the next check.
void StartupChecklist::next() {
  if (checks_.empty()) return;
  const auto check = runtime::takeFirst(checks_);  // a member function such as `checkBan`
  (this->*check)();
}

// Shows the notice again until the ban has expired. Adds a second, because the server's clock may be behind.
void StartupChecklist::checkBan() {
  const std::optional<LoginNotices::Ban>& ban = client_.session->notices.ban;
  if (!ban) return next();
  constexpr double clock_error = 1000;  // milliseconds
  const double time_left = ban->endtime + clock_error - client_.session->serverTime();
  const bool is_temporary = ban->endtime > 0;
  const bool has_expired = is_temporary && time_left <= 0;
  if (has_expired) return next();

  const core::Language& language = client_.language;
  std::string duration(language.tr("бессрочно", "forever"));
  if (is_temporary) duration = core::FormatRemainingTimeInShortForm(language, time_left);
  const std::string text =
      language.tr("Вам ограничен доступ в приложение.\nПричина: %1\nСрок: %2",
                  "Your access to the game is restricted.\nReason: %1\nFor: %2", {ban->reason, duration});
  const auto on_close = [this] { checkBan(); };
  client_.messages.showNoticeBox(language.tr("ОГРАНИЧЕНИЕ", "RESTRICTIONS"), text, on_close);
}

void StartupChecklist::checkKeyRequest() {
  keys_.answerRequest(/*on_end=*/[this] { next(); });
}

void StartupChecklist::checkKeysReceived() {
  keys_.showReceived(/*on_end=*/[this] { next(); });
}

void StartupChecklist::checkDailyBonus() {
  const bool has_bonus = client_.session->dailybonus_stage.has_value();
  if (!has_bonus) return next();
  showDailyBonus(client_, client_.completion([this] { next(); }));
}

void StartupChecklist::greetNewDay() {
  const auto has_bonus = [this] { return client_.session->dailybonus_stage.has_value(); };
  // The wait also ends if there is no bonus any more.
  const auto can_end_waiting = [this, has_bonus] {
    const bool is_touched = !client_.application.stage.touches().empty();
    const bool is_player_free = isIdleAtHome() && !client_.frame.tutorialRuns() && !is_touched;
    return is_player_free || !has_bonus();
  };
  const auto show_bonus = [this, has_bonus] {
    if (has_bonus()) showDailyBonus(client_, /*on_end=*/client_.completion([] {}));
  };
  client_.loop.task.stop(bonus_wait_);  // otherwise the bonus might be shown twice
  bonus_wait_ = client_.callWhen(can_end_waiting, show_bonus);
}

// Whether the player is in the kingdom, without a dialog or a pending request
bool StartupChecklist::isIdleAtHome() const {
  const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
  return is_home && client_.frame.isIdle();
}

// Delivers a purchase that the player has paid for before this login.
void StartupChecklist::checkStoreTransaction() {
  const runtime::RecordPtr paid_purchase = std::exchange(client_.session->notices.inapp_txn, nullptr);
  if (!paid_purchase) return next();
  store_.applyAndShowInappTransactionResult(paid_purchase, [this] { next(); });
}

// Begins the lesson that the player has to take, if there is one. Lessons don't begin before the reports of
// the program's last run have been answered. These may contain the end of a lesson or a purchase for it.
void StartupChecklist::checkTutorial() {
  const auto begin_lesson_or_go_on = [this] {
    // Continues the lesson in which the game was closed, or begins the first one unless it is passed.
    client_.navigator.tryToLaunchTutorial(TutorialStages::STAGE_FIRST_DUEL);
    if (!client_.frame.tutorialRuns()) next();
  };
  const bool has_unfinished_lesson = !client_.options.lesson.get().empty();
  const bool has_passed_first_lesson =
      client_.session->user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL);
  const bool is_lesson_due = has_unfinished_lesson || !has_passed_first_lesson;
  if (!is_lesson_due) return begin_lesson_or_go_on();
  const bool are_reports_answered = client_.requests.trySync();  // sends them if not
  if (are_reports_answered) return begin_lesson_or_go_on();

  const auto can_begin = [this] {
    const bool are_reports_answered_now = client_.requests.trySync();
    return are_reports_answered_now && isIdleAtHome();
  };
  client_.callWhen(can_begin, begin_lesson_or_go_on);
}

// Shows the results of a duel that ended while the game was closed.
void StartupChecklist::checkLastDuel() {
  const std::optional<std::string>& uuid = client_.session->login->last_duel_uuid;
  if (!uuid) return next();
  client_.duels.showLastDuel(*uuid, [this] { next(); });
}

}  // namespace lobby
