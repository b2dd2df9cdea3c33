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
  checks_ = {&Self::checkBan,        &Self::checkKeyRequest,       &Self::checkKeysReceived,
             &Self::checkDailyBonus, &Self::checkStoreTransaction, &Self::checkTutorial,
             &Self::checkLastDuel};
  next();
}

void StartupChecklist::next() {
  if (checks_.empty()) return;
  const auto check = runtime::takeFirst(checks_);
  (this->*check)();
}

// Shows the notice again until the ban has expired. Adds a second, because the server's clock may be behind.
void StartupChecklist::checkBan() {
  const std::optional<GameSession::Ban>& ban = client_.session->ban;
  if (!ban) return next();
  constexpr double clock_error = 1000;  // milliseconds
  const double time_left = ban->endtime + clock_error - client_.session->serverTime();
  const bool is_temporary = ban->endtime > 0;
  if (is_temporary && time_left <= 0) return next();

  const core::Language& language = client_.language;
  const std::string duration = is_temporary ? core::FormatRemainingTimeInShortForm(language, time_left)
                                            : std::string(language.tr("бессрочно", "forever"));
  client_.requests.showNoticeBox(
      language.tr("ОГРАНИЧЕНИЕ", "RESTRICTIONS"),
      language.tr("Вам ограничен доступ в приложение.\nПричина: %1\nСрок: %2",
                  "Your access to the game is restricted.\nReason: %1\nFor: %2", {ban->reason, duration}),
      [this] { checkBan(); });
}

// A friend asks for a key

void StartupChecklist::checkKeyRequest() {
  std::string requester;
  client_.launcher.currentAccount()->social_api->parseStartupArguments(
      [&](const std::string& key, const std::string& value) {
        if (key == "key_req") requester = value;
      });
  if (requester.empty()) return next();
  news_.requestSocialUserProfiles({requester}, [this, requester](bool) { offerKey(requester); });
}

void StartupChecklist::offerKey(const std::string& requester) {
  const auto& known_users = client_.session->socialuser_map;
  const auto profile = known_users.find(requester);
  if (profile == known_users.end()) return next();
  const platform::SocialNetworkUser& sender = profile->second;
  const core::Language& language = client_.language;
  client_.track.CustomEvent(Metric::KEY_OFFERED_FOR_SENDING);
  const core::Text question =
      sender.is_man ? core::Text("%1 %2 попросил прислать ему бесплатный ключ от трофейного ларца. Вышлем?",
                                 "%1 %2 asks for a free trophy key. Send him one?")
                    : core::Text("%1 %2 попросила прислать ей бесплатный ключ от трофейного ларца. Вышлем?",
                                 "%1 %2 asks for a free trophy key. Send her one?");
  client_.requests.showConfirmationBox(language.tr("ЗАПРОС", "REQUEST"),
                                       language.tr(question, {sender.first_name, sender.last_name}),
                                       [this, requester](bool yes) {
                                         if (!yes) return next();
                                         sendKey(requester);
                                       });
}

void StartupChecklist::sendKey(const std::string& requester) {
  client_.requests.modalCommand(
      "misc", "send_chestkey", {{"target_uid", requester}},
      [this, requester](const runtime::RecordPtr& answer) {
        if (!answer || answer->contains("error")) return next();
        const core::Language& language = client_.language;
        client_.track.CustomEvent(Metric::KEY_SENT);
        client_.requests.showNoticeBox(
            language.tr("СДЕЛАНО", "DONE"),
            language.tr("Вы успешно отправили ключ от трофейного ларца. Он уже у вашего друга.",
                        "You've sent a trophy key. Your friend has it now."),
            [this] { next(); });
        postReply(requester);
      });
}

// Opens the social network's dialog for a message to the friend.
void StartupChecklist::postReply(const std::string& requester) {
  const core::Language& language = client_.language;
  const platform::SocialNetworkUser& me = client_.session->user_profile;
  const std::string text(
      me.is_man
          ? language.tr("Выслал ключ. Можешь забирать!", "I've sent you the trophy key. Here you go.")
          : language.tr("Выслала ключ. Можешь забирать!", "I've sent you the trophy key. Here you go!"));
  const auto report = [this](bool sent) {
    if (sent) client_.track.CustomEvent(Metric::KEY_REPLY_SENT);
  };
  client_.launcher.currentAccount()->social_api->showRequestDialog(report, {requester}, text, "key_sent",
                                                                   me.uid);
}

// Friends have sent keys

void StartupChecklist::checkKeysReceived() {
  const std::vector<std::string>& senders = client_.session->chestkey_senders;
  if (senders.empty()) return next();
  news_.requestSocialUserProfiles(senders, [this](bool) {
    client_.requests.showNoticeBox(client_.language.tr("КЛЮЧИ", "TROPHY KEYS"), noticeOfKeys(),
                                   [this] { next(); });
  });
}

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

// Leaves out senders whose names the social network hasn't returned.
StartupChecklist::Senders StartupChecklist::knownSenders() const {
  constexpr std::size_t max_name_length = 20, max_list_length = 50;
  const GameSession& session = *client_.session;
  std::vector<std::string> uids;  // each sender once
  for (const std::string& uid : session.chestkey_senders) runtime::addOnce(uids, uid);

  Senders senders;
  std::size_t list_length = 0;
  for (const std::string& uid : uids) {
    const auto profile = session.socialuser_map.find(uid);
    if (profile == session.socialuser_map.end()) continue;
    const std::string name =
        core::TruncateName(profile->second.first_name, profile->second.last_name, max_name_length);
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
  if (!client_.session->dailybonus_stage) return next();
  showDailyBonus(client_, client_.completion([this] { next(); }));
}

void StartupChecklist::greetNewDay() {
  client_.loop.task.runNamedEachFrame("new_day", [this, session = std::weak_ptr(client_.session)] {
    constexpr bool call_again = true, done = false;
    const Frame& frame = client_.frame;
    if (client_.session != session.lock() || !client_.session->dailybonus_stage) return done;
    const bool is_home = frame.screen() == &client_.screens.get<Screen_Lobby>();
    const bool is_touched = !client_.application.stage.touches().empty();
    if (!is_home || !frame.isIdle() || frame.tutorialRuns() || is_touched) return call_again;
    showDailyBonus(client_, client_.completion([] {}));
    return done;
  });
}

void StartupChecklist::checkStoreTransaction() {
  const runtime::RecordPtr paid_purchase = std::exchange(client_.session->inapp_txn, nullptr);
  if (!paid_purchase) return next();
  store_.applyAndShowInappTransactionResult(paid_purchase, [this] { next(); });
}

// Lessons don't begin before the reports of the program's last run have been answered. These may contain the
// end of a lesson or a purchase for it.
void StartupChecklist::checkTutorial() {
  const auto beginLessonOrGoOn = [this] {
    client_.navigator.tryToLaunchTutorial(TutorialStages::STAGE_FIRST_DUEL);  // unless it is passed
    if (!client_.frame.tutorialRuns()) next();
  };
  const bool has_unfinished_lesson = !client_.options.lesson.get().empty();
  const bool is_lesson_due =
      has_unfinished_lesson || !client_.session->user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL);
  // `trySync` sends the reports, and returns true when all have been answered.
  if (!is_lesson_due || client_.requests.trySync()) return beginLessonOrGoOn();
  client_.loop.task.runEachFrame([this, beginLessonOrGoOn, session = std::weak_ptr(client_.session)] {
    constexpr bool call_again = true, done = false;
    if (session.lock() != client_.session) return done;
    const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
    if (!client_.requests.trySync() || !client_.frame.isIdle() || !is_home) return call_again;
    beginLessonOrGoOn();
    return done;
  });
}

void StartupChecklist::checkLastDuel() {
  const std::optional<std::string>& uuid = client_.session->login->last_duel_uuid;
  if (!uuid) return next();
  client_.duels.showLastDuel(*uuid, [this] { next(); });
}

}  // namespace lobby
