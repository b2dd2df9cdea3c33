#include "lobby/startup_checklist.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "core/formats.h"
#include "lobby/battles/duels.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/events/daily_bonus.h"
#include "lobby/news.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/shop/store_purchases.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;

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
  const std::optional<GameSession::Ban>& ban = client_.session->ban;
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
  client_.requests.showNoticeBox(language.tr("ОГРАНИЧЕНИЕ", "RESTRICTIONS"), text, on_close);
}

// A friend asks for a key

// If the player has opened the game from a friend's message, its parameters contain the friend's uid.
void StartupChecklist::checkKeyRequest() {
  std::string requester;
  const auto read_parameter = [&](const std::string& key, const std::string& value) {
    if (key == "key_req") requester = value;
  };
  client_.launcher.currentAccount()->social_api->parseStartupArguments(read_parameter);
  if (requester.empty()) return next();

  const auto on_end = [this, requester](bool) { offerKey(requester); };
  news_.requestSocialUserProfiles({requester}, on_end);
}

// Asks whether the player wants to send a key to this friend.
void StartupChecklist::offerKey(const std::string& requester) {
  const auto& known_users = client_.session->socialuser_map;
  const auto profile = known_users.find(requester);
  if (profile == known_users.end()) return next();  // the social network hasn't returned it
  const platform::SocialNetworkUser& sender = profile->second;
  client_.track.CustomEvent(Metric::KEY_OFFERED_FOR_SENDING);

  core::Text question("%1 %2 попросила прислать ей бесплатный ключ от трофейного ларца. Вышлем?",
                      "%1 %2 asks for a free trophy key. Send her one?");
  if (sender.is_man) {
    question = {"%1 %2 попросил прислать ему бесплатный ключ от трофейного ларца. Вышлем?",
                "%1 %2 asks for a free trophy key. Send him one?"};
  }
  const core::Language& language = client_.language;
  const std::string text = language.tr(question, {sender.first_name, sender.last_name});
  const auto on_answer = [this, requester](bool yes) {
    if (!yes) return next();
    sendKey(requester);
  };
  client_.requests.showConfirmationBox(language.tr("ЗАПРОС", "REQUEST"), text, on_answer);
}

void StartupChecklist::sendKey(const std::string& requester) {
  const auto on_answer = [this, requester](const runtime::RecordPtr& answer) {
    const bool is_sent = answer && !answer->contains("error");
    if (!is_sent) return next();
    client_.track.CustomEvent(Metric::KEY_SENT);
    const core::Language& language = client_.language;
    client_.requests.showNoticeBox(
        language.tr("СДЕЛАНО", "DONE"),
        language.tr("Вы успешно отправили ключ от трофейного ларца. Он уже у вашего друга.",
                    "You've sent a trophy key. Your friend has it now."),
        /*callback=*/[this] { next(); });
    postReply(requester);
  };
  client_.requests.modalCommand("misc", "send_chestkey", {{"target_uid", requester}}, on_answer);
}

// Opens the social network's dialog for a message to the friend.
void StartupChecklist::postReply(const std::string& requester) {
  const platform::SocialNetworkUser& me = client_.session->user_profile;
  core::Text text("Выслала ключ. Можешь забирать!", "I've sent you the trophy key. Here you go!");
  if (me.is_man) text = {"Выслал ключ. Можешь забирать!", "I've sent you the trophy key. Here you go."};
  const std::string translated_text(client_.language.tr(text));

  const auto on_close = [this](bool sent) {
    if (sent) client_.track.CustomEvent(Metric::KEY_REPLY_SENT);
  };
  platform::ISocialNetworkAPI& network = *client_.launcher.currentAccount()->social_api;
  network.showRequestDialog(on_close, {requester}, translated_text, /*id=*/"key_sent", /*value=*/me.uid);
}

// Friends have sent keys

void StartupChecklist::checkKeysReceived() {
  const std::vector<std::string>& senders = client_.session->chestkey_senders;
  if (senders.empty()) return next();
  const auto show_notice = [this](bool) {
    const std::string_view title = client_.language.tr("КЛЮЧИ", "TROPHY KEYS");
    client_.requests.showNoticeBox(title, noticeOfKeys(), /*callback=*/[this] { next(); });
  };
  news_.requestSocialUserProfiles(senders, show_notice);  // for the senders' names
}

// Says how many keys the player has received, and from whom.
std::string StartupChecklist::noticeOfKeys() const {
  const core::Language& language = client_.language;
  const auto key_count = static_cast<std::int32_t>(client_.session->chestkey_senders.size());
  const std::string keys = language.trCount(
      key_count, {"ключ от трофейного ларца", "ключа от трофейных ларцов", "ключей от трофейных ларцов"},
      {"trophy key", "trophy keys", "trophy keys"});
  const Senders senders = knownSenders();
  if (senders.count == 0) {
    return std::string(language.tr(
        "Друг выслал вам ключ от трофейного ларца. Зайдите на склад, чтобы использовать его!",
        "Your friend has sent you a trophy key. Use it to open the trophy chests in the Trophy Room."));
  }
  if (senders.count > 1) {
    return language.tr(
        "Друзья (%1) выслали вам %2. Зайдите на склад, чтобы использовать их!",
        "Your friends %1 have sent you %2. Use them to open the trophy chests in the Trophy Room.",
        {senders.names, keys});
  }
  if (key_count > 1) {
    return language.tr("%1 посылает вам %2. Зайдите на склад, чтобы использовать их!",
                       "%1 has sent you %2. Use them to open the trophy chests in the Trophy Room.",
                       {senders.names, keys});
  }
  return language.tr("%1 посылает вам ключ от трофейного ларца. Зайдите на склад, чтобы использовать его!",
                     "%1 has sent you a trophy key. Use it to open trophy chests in the Trophy Room.",
                     {senders.names});
}

// Lists the friends who have sent keys. Leaves out those whose names the social network hasn't returned.
StartupChecklist::Senders StartupChecklist::knownSenders() const {
  constexpr std::size_t max_name_length = 20, max_list_length = 50;
  const GameSession& session = *client_.session;
  std::vector<std::string> uids;  // each sender once
  for (const std::string& uid : session.chestkey_senders) runtime::addOnce(uids, uid);

  Senders senders;
  std::size_t list_length = 0;  // without the commas
  for (const std::string& uid : uids) {
    const auto found = session.socialuser_map.find(uid);
    if (found == session.socialuser_map.end()) continue;
    const platform::SocialNetworkUser& sender = found->second;
    const std::string name = core::TruncateName(sender.first_name, sender.last_name, max_name_length);
    if (senders.count > 0) senders.names += ", ";
    senders.names += name;
    ++senders.count;

    list_length += runtime::length(name);
    if (list_length > max_list_length) {
      // Every list of this length ends like this, whether or not more names would follow.
      senders.names += client_.language.tr(" и др.", ", and others");
      break;
    }
  }
  return senders;
}

// Other checks

void StartupChecklist::checkDailyBonus() {
  const bool has_bonus = client_.session->dailybonus_stage.has_value();
  if (!has_bonus) return next();
  showDailyBonus(client_, client_.completion([this] { next(); }));
}

void StartupChecklist::greetNewDay() {
  const std::weak_ptr<GameSession> session = client_.session;
  // Called in each frame, until the bonus has been shown or there is none any more.
  const auto show_bonus_once_idle = [this, session] {
    constexpr bool call_again = true, done = false;
    const bool is_session_over = client_.session != session.lock();
    if (is_session_over) return done;
    const bool has_bonus = client_.session->dailybonus_stage.has_value();
    if (!has_bonus) return done;

    const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
    const bool is_touched = !client_.application.stage.touches().empty();
    const bool is_idle = client_.frame.isIdle() && !client_.frame.tutorialRuns() && !is_touched;
    if (!is_home || !is_idle) return call_again;
    showDailyBonus(client_, /*on_end=*/client_.completion([] {}));
    return done;
  };
  client_.loop.task.runNamedEachFrame(/*name=*/"new_day", show_bonus_once_idle);
}

// Delivers a purchase that the player has paid for before this login.
void StartupChecklist::checkStoreTransaction() {
  const runtime::RecordPtr paid_purchase = std::exchange(client_.session->inapp_txn, nullptr);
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

  // Waits for the answers, and until the player is idle in the kingdom.
  const std::weak_ptr<GameSession> session = client_.session;
  client_.loop.task.runEachFrame([this, begin_lesson_or_go_on, session] {
    constexpr bool call_again = true, done = false;
    const bool is_session_over = session.lock() != client_.session;
    if (is_session_over) return done;
    const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
    const bool are_reports_answered_now = client_.requests.trySync();
    if (!are_reports_answered_now || !is_home || !client_.frame.isIdle()) return call_again;
    begin_lesson_or_go_on();
    return done;
  });
}

// Shows the results of a duel that ended while the game was closed.
void StartupChecklist::checkLastDuel() {
  const std::optional<std::string>& uuid = client_.session->login->last_duel_uuid;
  if (!uuid) return next();
  client_.duels.showLastDuel(*uuid, [this] { next(); });
}

}  // namespace lobby
