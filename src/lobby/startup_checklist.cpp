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
  const auto check = checks_.front();
  checks_.pop_front();
  (this->*check)();
}

// Shows the notice again until the ban has expired. Adds a second, because the server's clock may be behind.
void StartupChecklist::checkBan() {
  const auto& ban = client_.session->ban;
  const double time_left = ban ? ban->endtime + 1000 - client_.session->serverTime() : 0;
  if (!ban || (ban->endtime > 0 && time_left <= 0)) return next();
  const core::Language& language = client_.language;
  const std::string left = ban->endtime > 0 ? core::FormatRemainingTimeInShortForm(language, time_left)
                                            : std::string(language.tr("бессрочно", "forever"));
  client_.requests.showNoticeBox(
      language.tr("ОГРАНИЧЕНИЕ", "RESTRICTIONS"),
      language.tr("Вам ограничен доступ в приложение.\nПричина: %1\nСрок: %2",
                  "Your access to the game is restricted.\nReason: %1\nFor: %2", {ban->reason, left}),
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
  const auto& known = client_.session->socialuser_map;
  const auto friend_ = known.find(requester);
  if (friend_ == known.end()) return next();
  const platform::SocialNetworkUser& who = friend_->second;
  const core::Language& language = client_.language;
  client_.track.CustomEvent(Metric::KEY_OFFERED_FOR_SENDING);
  const core::Text question =
      who.is_man ? core::Text("%1 %2 попросил прислать ему бесплатный ключ от трофейного ларца. Вышлем?",
                              "%1 %2 asks for a free trophy key. Send him one?")
                 : core::Text("%1 %2 попросила прислать ей бесплатный ключ от трофейного ларца. Вышлем?",
                              "%1 %2 asks for a free trophy key. Send her one?");
  client_.requests.showConfirmationBox(language.tr("ЗАПРОС", "REQUEST"),
                                       language.tr(question, {who.first_name, who.last_name}),
                                       [this, requester](bool yes) { yes ? sendKey(requester) : next(); });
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
        const platform::SocialNetworkUser& me = client_.session->user_profile;
        client_.launcher.currentAccount()->social_api->showRequestDialog(
            [this](bool sent) {
              if (sent) client_.track.CustomEvent(Metric::KEY_REPLY_SENT);
            },
            {requester},
            std::string(me.is_man ? language.tr("Выслал ключ. Можешь забирать!",
                                                "I've sent you the trophy key. Here you go.")
                                  : language.tr("Выслала ключ. Можешь забирать!",
                                                "I've sent you the trophy key. Here you go!")),
            "key_sent", me.uid);
      });
}

// Friends have sent keys

void StartupChecklist::checkKeysReceived() {
  const std::vector<std::string>& senders = client_.session->chestkey_senders;
  if (senders.empty()) return next();
  news_.requestSocialUserProfiles(senders, [this](bool) {
    const core::Language& language = client_.language;
    const auto count = static_cast<std::int32_t>(client_.session->chestkey_senders.size());
    const std::string keys = language.trCount(
        count, {"ключ от трофейного ларца", "ключа от трофейных ларцов", "ключей от трофейных ларцов"},
        {"trophy key", "trophy keys", "trophy keys"});
    std::size_t known = 0;
    const std::string names = namesOfSenders(known);
    const std::string text =
        known == 0
            ? std::string(language.tr(
                  "Друг выслал вам ключ от трофейного ларца. Зайдите на склад, чтобы использовать его!",
                  "Your friend has sent you a trophy key. Use it to open the trophy chests in the Trophy "
                  "Room."))
        : known == 1 && count > 1
            ? language.tr("%1 посылает вам %2. Зайдите на склад, чтобы использовать их!",
                          "%1 has sent you %2. Use them to open the trophy chests in the Trophy Room.",
                          {names, keys})
        : known == 1
            ? language.tr(
                  "%1 посылает вам ключ от трофейного ларца. Зайдите на склад, чтобы использовать его!",
                  "%1 has sent you a trophy key. Use it to open trophy chests in the Trophy Room.", {names})
            : language.tr(
                  "Друзья (%1) выслали вам %2. Зайдите на склад, чтобы использовать их!",
                  "Your friends %1 have sent you %2. Use them to open the trophy chests in the Trophy Room.",
                  {names, keys});
    client_.requests.showNoticeBox(language.tr("КЛЮЧИ", "TROPHY KEYS"), text, [this] { next(); });
  });
}

// Returns the senders' names, joined by commas; long lists end with "and others". `known` is set to the
// number of names; "and others" counts as one more.
std::string StartupChecklist::namesOfSenders(std::size_t& known) const {
  constexpr std::size_t longestName = 20, longestList = 50;
  const GameSession& session = *client_.session;
  std::vector<std::string> friends;
  for (const std::string& uid : session.chestkey_senders) runtime::addOnce(friends, uid);
  std::string names;
  std::size_t length = 0;
  for (const std::string& uid : friends) {
    const auto sender = session.socialuser_map.find(uid);
    if (sender == session.socialuser_map.end()) continue;
    const std::string name =
        core::TruncateName(sender->second.first_name, sender->second.last_name, longestName);
    names += (known++ ? ", " : "") + name;
    length += runtime::length(name);
    if (length > longestList) {
      ++known;
      return names.append(client_.language.tr(" и др.", ", and others"));
    }
  }
  return names;
}

// Other checks

void StartupChecklist::checkDailyBonus() {
  if (!client_.session->dailybonus_stage) return next();
  showDailyBonus(client_, client_.completion([this] { next(); }));
}

void StartupChecklist::greetNewDay() {
  client_.loop.task.namedThread("new_day", [this, session = std::weak_ptr(client_.session)] {
    const Frame& frame = client_.frame;
    if (client_.session != session.lock() || !client_.session->dailybonus_stage) return false;
    const bool is_home = frame.screen() == &client_.screens.get<Screen_Lobby>();
    const bool is_touched = !client_.application.stage.touches().empty();
    if (!is_home || !frame.isIdle() || frame.tutorialRuns() || is_touched) return true;
    showDailyBonus(client_, client_.completion([] {}));
    return false;
  });
}

void StartupChecklist::checkStoreTransaction() {
  const runtime::RecordPtr txn = std::exchange(client_.session->inapp_txn, nullptr);
  if (!txn) return next();
  store_.applyAndShowInappTransactionResult(txn, [this] { next(); });
}

// Lessons don't begin before the reports of the program's last run have been answered. These may contain the
// end of a lesson or a purchase for it.
void StartupChecklist::checkTutorial() {
  const auto launch = [this] {
    client_.navigator.tryToLaunchTutorial(TutorialStages::STAGE_FIRST_DUEL);
    if (!client_.frame.tutorialRuns()) next();
  };
  const bool is_past_lessons = client_.session->user.tutorialStagePassed(TutorialStages::STAGE_FIRST_DUEL) &&
                               client_.options.lesson.get().empty();
  if (is_past_lessons || client_.requests.trySync()) return launch();
  client_.loop.task.thread([this, launch, session = std::weak_ptr(client_.session)] {
    if (session.lock() != client_.session) return false;
    const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
    if (!client_.requests.trySync() || !client_.frame.isIdle() || !is_home) return true;
    launch();
    return false;
  });
}

void StartupChecklist::checkLastDuel() {
  if (const auto& uuid = client_.session->login->last_duel_uuid) {
    client_.duels.showLastDuel(*uuid, [this] { next(); });
  } else {
    next();
  }
}

}  // namespace lobby
