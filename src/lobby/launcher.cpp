/*
 * Tries the login accounts one after another until the server accepts one, then fetches that
 * player's data and hands them to the lobby. Control passes through callbacks: an account's login
 * gives a proof, its network gives the player's profile, `connect` opens a server connection with
 * both, and `fetchOwnData` asks for the data. A change of account takes the same path, but returns
 * to the previous account if the server refuses the new one. `login_` holds the login in use or
 * being tried, and most delayed steps wait in `later_`, so that the end of a session can drop them
 * together.
 */
#include "lobby/launcher.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/preloader.h"
#include "platform/device_account.h"
#include "platform/login_platform.h"

namespace lobby {

using platform::ApplicationPlatform;
using platform::LoginPlatform;
using runtime::Record;

// All in milliseconds
static constexpr double nextAttempt = 50, nextRequest = 1000, nextLogin = 10000, untilPushId = 10000,
                        patience = 5000;
static constexpr int mostAttempts = 10;  // to fetch the player's profile from a social network

Launcher::Launcher(Client& client, EnterLobby entered)
    : client_(client), enter_lobby_(std::move(entered)), later_(client.application.timers) {}
Launcher::~Launcher() = default;

void Launcher::start() {
  makeAccounts();
  // `candidates_` holds pointers to the elements of `accounts_`, so the accounts must be complete
  // by now. Adding one later could move the elements and leave these pointers dangling.
  candidates_ = candidates();
  // The first login attempt waits for this callback, so `store_prices` is set before any player
  // enters. Without a price list an empty record takes its place, and the login goes on.
  client_.device.initializeInAppPurchase([this](const std::string* priceList) {
    client_.store_prices = runtime::share(priceList ? runtime::parseOrNull(*priceList) : Record());
    nextLoginAttempt();
  });
}

// Accounts

void Launcher::makeAccounts() {
  const core::Language& language = client_.language;
  // The same object serves as login and as social network here. The local account below is put
  // together from two different objects.
  const auto add = [this](std::string title, auto network, std::string community = "") {
    accounts_.push_back({std::move(title), network, network, std::move(community)});
  };
  const std::string source = client_.device.UIDSource();
  const bool android = client_.device.os() == platform::OS::ANDROID;
  // Every system but Android counts as an Apple device here, unless the Steam branch below
  // replaces the value.
  std::uint32_t login = android ? LoginPlatform::ANDROIDDEVICE : LoginPlatform::APPLEDEVICE;
  Record proof = platform::deviceProof(source);
  std::shared_ptr<platform::ISocialNetworkAPI> network;
  if (client_.device.appPlatform() == ApplicationPlatform::STEAM) {
    login = LoginPlatform::STEAM;
    network = steamNetwork();
    proof = runtime::member(client_.device.loggedIn(), "proof");  // identifies the player, not the computer
  } else {
    network = std::make_shared<platform::DummySocialAPI>(
        platform::deviceUser(source, std::string(language.tr("Игрок", "Player"))));
  }
  // Must stay the first element: `candidates`, `requestProfile` and `handleRejection` recognize
  // the device's own account by `accounts_.front()`.
  accounts_.push_back({std::string(language.tr("Локальный", "Local Device")),
                       std::make_shared<platform::AutoLoginPlatformAPI>(login, std::move(proof)), network,
                       ""});
  // On other systems the local account remains the only one, so `candidates_` then has a single
  // entry.
  if (!android) return;
  add("Google", std::make_shared<platform::GooglePlayGamesAPI>(client_.device));
  add(std::string(language.tr("ВКонтакте", "VKontakte")),
      std::make_shared<platform::VkontakteMobileAPI>(client_.extension(), client_.config),
      client_.config.VK_GROUP_URL);
  add("Facebook", std::make_shared<platform::FacebookMobileAPI>(client_.extension(), client_.config,
                                                                std::string(language.code())));
}

std::shared_ptr<platform::SteamSocialAPI> Launcher::steamNetwork() {
  const auto precache = [this](const std::string& address, const runtime::PicturePtr& picture) {
    client_.gui.images.PrecacheImage(address, picture);
  };
  // The server is passed as a function because `connect` replaces the transport at each login. A
  // stored pointer would keep referring to the former connection.
  return std::make_shared<platform::SteamSocialAPI>(
      platform::SteamSocialAPI::Services{.backend = client_.device,
                                         .extension = client_.extension(),
                                         .http = client_.web,
                                         .imageCache = client_.config.IMAGE_CACHE_BASE,
                                         .server = [this] { return client_.server.transport; },
                                         .precache = precache});
}

// The order in which accounts are tried. The device's own is the last, because it never rejects the player.
std::vector<const UserAccountBundle*> Launcher::candidates() const {
  std::vector<const UserAccountBundle*> order;
  const auto add = [&](std::uint32_t platform, bool onlyIfRemembered) {
    for (const UserAccountBundle& account : accounts_) {
      if (account.login_api->loginPlatform() == platform &&
          (!onlyIfRemembered || account.social_api->userLoggedIn())) {
        order.push_back(&account);
      }
    }
  };
  // Facebook and VKontakte join the list only if their user is still logged in, while Google Play
  // Games is tried in any case. A network that isn't in `accounts_` adds nothing.
  add(LoginPlatform::FACEBOOK, true);
  add(LoginPlatform::VKONTAKTE, true);
  add(LoginPlatform::GOOGLEPLAYGAMES, false);
  order.push_back(&accounts_.front());

  const std::uint32_t last = LoginPlatform::valueOf(client_.options.last_account_id.get());
  const auto chosen = std::find_if(order.begin(), order.end(), [last](const UserAccountBundle* account) {
    return account->login_api->loginPlatform() == last;
  });
  // Moves the account used last to the front and keeps the order of the others: Facebook,
  // VKontakte, Google, device becomes VKontakte, Facebook, Google, device if VKontakte was the
  // last. If that account isn't in the list, the order stays as it is.
  if (chosen != order.end()) std::rotate(order.begin(), chosen, chosen + 1);
  return order;
}

void Launcher::nextLoginAttempt() {
  later_.after(nextAttempt, [this] {
    // Refers to the element of `accounts_`, not to the list entry, so it stays valid when the
    // entry is erased on the next line.
    const UserAccountBundle& account = *candidates_.front();
    if (candidates_.size() > 1) candidates_.erase(candidates_.begin());  // the last account is always retried
    tryToLogin(account, [this, &account](const std::optional<User>& user) {
      if (!user) return nextLoginAttempt();
      client_.device.setFallbackPayload(
          platform::InappPurchaseAttachment::MakePayload(account.login_api->loginPlatform(), user->uid));
      client_.options.setAccountId(user->uid);  // selects this account's options and unanswered requests
      push_id_ = {client_.application.timers, untilPushId, [this] { sendPushId(); }};
      // Has to follow `setAccountId`, because the request includes the stored duel reports. There
      // is nobody to notify at the start, so `done` is empty.
      fetchOwnData(*user, /*relog=*/false, {});
    });
  });
}

// `account` must be an element of `accounts_`, because its address is kept in `login_` and
// compared there. `answer(true)` comes only after the lobby has accepted the new player's data;
// until then `fetchOwnData` keeps trying.
void Launcher::switchAccount(const UserAccountBundle& account, std::function<void(bool)> answer) {
  tryToLogin(account, [this, &account, answer = std::move(answer)](const std::optional<User>& user) {
    if (!user) {
      account.login_api->logout();  // otherwise the next start might try this account first
      return answer(false);
    }
    fetchOwnData(*user, /*relog=*/true, [answer] { answer(true); });
  });
}

// Login

void Launcher::tryToLogin(const UserAccountBundle& account, LoginCallback answer) {
  account.login_api->login([this, &account, answer = std::move(answer)](bool loggedIn, const Record& proof) {
    if (!loggedIn) return answer({});
    // The profile may take several attempts, so the proof is passed on as a shared record instead
    // of a reference that is only valid during this callback.
    requestProfile(account, runtime::share(proof), answer);
  });
}

// Fetches the player's profile. Gives up after some attempts, except for the device's own account.
void Launcher::requestProfile(const UserAccountBundle& account, runtime::RecordPtr proof,
                              LoginCallback answer, int attempt) {
  account.social_api->requestUserLoggedIn([=, this, &account](const std::optional<User>& user) {
    if (user) return connect({&account, proof, *user}, answer);
    client_.track.CustomEvent(platform::Metric::REQUEST_MY_PROFILE_FAILED);
    // Attempts count from 1 and are a second apart, so another network is given up when the tenth
    // fails, after about nine seconds of pauses. The device's own account passes this limit and
    // goes on asking.
    if (attempt >= mostAttempts && &account != &accounts_.front()) {
      client_.application.log.write(account.title + " returned no player id: login rejected");
      return answer({});
    }
    client_.application.log.once(account.title + ": waiting for the player's profile in this network");
    later_.after(nextRequest, [=, this, &account] { requestProfile(account, proof, answer, attempt + 1); });
  });
}

void Launcher::connect(const Login& newLogin, const LoginCallback& answer) {
  // `former.account` is null when the game starts, and set when the player switches accounts. The
  // callbacks below use this difference to decide what a refusal leads to.
  const Login former = std::exchange(login_, newLogin);
  const auto& [chosen, proof, user] = login_;
  const UserAccountBundle& account = *chosen;

  const std::uint32_t login = account.login_api->loginPlatform(), native = client_.device.appPlatform();
  net::BayeuxServerConfig config;
  config.SERVER_PROTOCOL = std::string(platform::StaticConfig::PROJECT_ID) +
                           (platform::StaticConfig::USE_DEV_SERVLET ? "_dev" : "_release");
  // Uses the protocol name, so that must be set first. The address is the base, then the project
  // id with "_dev" or "_release", then "/selector/".
  config.BALANCER_URL = client_.config.BALANCER_BASE + config.SERVER_PROTOCOL + "/selector/";
  config.LOGIN_PLATFORM_ID = LoginPlatform::shortcodes[login];
  config.STAGING_APP = client_.config.STAGING_APP;
  // These are ids from two unrelated lists, but the server expects this comparison.
  if (login != native) {
    config.NATIVE_PLATFORM_ID = ApplicationPlatform::shortcodes[native];
    if (config.STAGING_APP) *config.NATIVE_PLATFORM_ID += "_dev";
  }
  config.VIEWER_ID = user.uid;
  config.AUTH_DATA = proof;
  config.TRAFFIC_MARK = trafficMark(login);
  config.LANG_CODE = client_.language.code();
  config.APP_VERSION = client_.device.appVersion().value_or("");

  auto& transport = client_.server.transport;
  if (transport) transport->stop();
  // The connection is destroyed later, because one of its callbacks may be running.
  client_.application.release(std::move(transport));
  transport =
      std::make_shared<net::BayeuxServerBackend>(client_.application, client_.http, client_.web, config);
  transport->isFighting = [this] { return client_.battles.running(); };
  // Other pushes have no effect in this listener; these three commands end the session.
  pushes_ = transport->notifications.add([this](const Record& push) {
    const std::string cmd = runtime::toText(runtime::member(push, "__cmd"));
    if (cmd == "server.error" || cmd == "session.conflict" || cmd == "session.admin_closed") {
      endSession(cmd, push);
    }
  });
  // Appears if the server has neither accepted nor refused the login within five seconds. Both
  // callbacks below cancel it.
  unreachable_notice_ = {client_.application.timers, patience, [this] {
                           explain({"Сервер недоступен. Игра продолжает попытки.",
                                    "The server can't be reached. The game keeps trying."});
                         }};
  // Shared by the two callbacks below. A plain bool would be copied into each of them, and the
  // second would never see that the login had succeeded.
  const auto isIn = std::make_shared<bool>(false);
  transport->start(
      [=, this](bool again) {
        // A repeated login of the same connection must not call `answer` again, which would fetch
        // the data and enter the lobby once more.
        if (again) return;
        unreachable_notice_.cancel();
        explain({"", ""});
        *isIn = true;
        // The previous account is logged out only now that the server has accepted the new one;
        // until then it may be needed for the way back. Logging in again with the same account
        // leaves it logged in.
        if (former.account && former.account != login_.account) former.account->login_api->logout();
        later_.inNextTurn([user = login_.user, answer] { answer(user); });
      },
      [=, this](const std::string& error) {
        unreachable_notice_.cancel();
        explain({"", ""});
        client_.application.log.once("The server refuses the login: " + error);
        // Checked before `isIn`, so a required update is announced even to a player who is already
        // in. Other refusals after the login are only logged.
        if (error == "update_required") {
          askForUpdate();
        } else if (!*isIn) {
          handleRejection(error, former, answer);
        }
        return false;
      });
}

// When the game starts, the device's own account is retried until the server accepts it. Other accounts are
// only retried if the rejection is temporary. If a switch to another account fails, the previous one is
// logged in again.
void Launcher::handleRejection(const std::string& error, const Login& former, const LoginCallback& answer) {
  const bool isForNow = error == "later";  // temporary; the connection retries by itself
  // Covers the start of the game only. With "later" any account waits, since the connection itself
  // asks again; with another error just the device's own account stays here. `answer` isn't
  // called, so no other candidate is tried meanwhile.
  if (!former.account && (isForNow || login_.account == &accounts_.front())) {
    explain(isForNow ? core::Text{"Сервер пока не может вас впустить. Игра спросит его снова.",
                                  "The server can't let you in right now. The game will ask again."}
                     : core::Text{"Сервер не узнает это устройство. Игра спросит его снова.",
                                  "The server doesn't know this device. The game will ask again."});
    if (!isForNow) {
      // `login_` is emptied before `connect` reads it, so the new attempt again has no former
      // account. Otherwise the next refusal would be treated as a failed switch.
      later_.after(nextLogin, [=, this] { connect(std::exchange(login_, {}), answer); });
    }
    return;
  }
  later_.inNextTurn([=, this] {
    // Without this, `connect` would take the refused account for the former one, and would return
    // to it if the previous account were refused as well.
    login_ = {};
    // At the start this leads back to `nextLoginAttempt`, which takes the next candidate.
    if (!former.account) return answer({});
    connect(former, [=, this](const std::optional<User>& user) {
      if (!user) return answer({});
      // The switch has failed even if the return succeeds, so the answer is empty in both cases.
      // It comes after the previous player's data have been loaded again.
      fetchOwnData(*user, /*relog=*/true, [answer] { answer({}); });
    });
  });
}

void Launcher::explain(core::Text delay) {
  // Once the preloader is gone, for instance during a switch from the lobby, these messages are
  // dropped.
  if (client_.preloader) client_.preloader->say(client_.language.tr(delay));
}

std::optional<std::string> Launcher::trafficMark(std::uint32_t loginPlatform) const {
  const std::string login(LoginPlatform::shortcodes[loginPlatform]);
  const std::optional<std::string> referrer = client_.device.installSourceReferrer();
  // Compares the short codes as text, unlike `connect`, which compares the numbers. If they
  // differ, the mark starts with the login's code: "x" with the referrer "ad" gives "x_ad", and
  // without a referrer just "x".
  if (login != ApplicationPlatform::shortcodes[client_.device.appPlatform()]) {
    return referrer ? login + "_" + *referrer : login;
  }
  if (referrer) return referrer;
  // Only reached without a referrer and with equal codes: the language "en-US" gives
  // "default_en_US".
  std::string language = client_.application.device.language;
  std::replace(language.begin(), language.end(), '-', '_');
  return "default_" + language;
}

// Tells the player why the session is over, on any screen.
void Launcher::endSession(const std::string& cmd, const Record& push) {
  const core::Language& language = client_.language;
  const bool isFault = cmd == "server.error", isConflict = cmd == "session.conflict";
  const std::string title(isFault      ? language.tr(captions::error)
                          : isConflict ? language.tr("КОНФЛИКТ СЕССИЙ", "SESSION CONFLICT")
                                       : language.tr("СЕССИЯ ЗАВЕРШЕНА", "SESSION CLOSED"));
  const std::string text(
      isFault ? language.tr("Откройте игру заново, пожалуйста.\n\nКод ошибки: %1",
                            "Please start the game again.\n\nError code: %1",
                            {runtime::toText(runtime::member(push, "__error_code"))})
      : isConflict
          ? language.tr("Игра уже открыта на одном из ваших устройств. Играть через один аккаунт "
                        "одновременно с разных устройств нельзя.",
                        "The game is already running on one of your devices. You cannot play with one "
                        "account on several devices at the same time.")
          : language.tr("Сессия завершена администратором. Пожалуйста, перезайдите в приложение.",
                        "An administrator has closed your session. Please start the game again."));
  if (isFault) client_.track.CustomEvent(platform::Metric::SERVER_ERROR);
  if (isConflict) client_.track.CustomEvent(platform::Metric::SESSION_CONFLICT);
  client_.server.Suspend();
  // Drops waiting logins and data requests, which would otherwise go on after the session's end.
  // It must come before `insist`, which uses `later_` to repeat its alert. The notice below has
  // its own timer and is canceled separately.
  later_.clear();
  unreachable_notice_.cancel();
  if (client_.device.mobile()) client_.application.canExecuteInBackground = false;
  if (client_.preloader) {
    client_.server.transport->stop();  // otherwise the connection might still log in
    return insist(title, text, [this](bool isTold) {
      if (isTold) client_.exit();
    });
  }
  client_.frame.forceCloseScreens();
  std::function<void()> leave;
  // `leave` stays empty after a server error or if the client can't exit, so the notice gets no
  // action for leaving.
  if (!isFault && client_.canExit()) leave = [this] { client_.exit(); };
  client_.requests.showFatalNotice(title, text, leave);
}

void Launcher::askForUpdate() {
  // The store opens each time the alert is closed, and the alert returns a second later, so a
  // player who comes back without the update sees it again. Where alerts can't be shown, the store
  // is opened once.
  insist(std::string(client_.language.tr("ВНИМАНИЕ!", "ATTENTION!")),
         std::string(client_.language.tr("Необходимо обновить приложение.", "The game needs an update.")),
         [this](bool) { client_.device.redirectUserToStore(client_.config.MARKET_URL); });
}

// Shows the alert again each time it is closed, because the player can do nothing else.
void Launcher::insist(std::string title, std::string text, std::function<void(bool isTold)> act) {
  client_.device.alertDialog(
      [=, this](int button) {
        const bool isTold = button >= 0;  // negative on devices that can't show alerts
        act(isTold);
        // Repeats only if the alert was really shown. On a device without alerts the callback
        // would otherwise run `act` every second without end. The texts and `act` are captured by
        // copy, because they are needed after this call has returned.
        if (isTold) later_.after(nextRequest, [=, this] { insist(title, text, act); });
      },
      title, text, "OK");
}

// The player's own data

void Launcher::fetchOwnData(const User& user, bool relog, std::function<void()> done) {
  // Copies all arguments, so it can run long after this call. Each run reads the current transport
  // anew, and therefore uses the new connection if it has been replaced.
  const auto fetch = [=, this] { fetchOwnData(user, relog, done); };
  const auto again = [=, this] { later_.after(nextRequest, fetch); };
  net::SentRequest request = client_.server.transport->enqueueRequest(
      "users.fetch_own_data", {{"duel_reports", client_.requests.storedReports("duel.commands")}},
      [=, this](const runtime::RecordPtr& data) {
        if (!data) return again();
        // Missing data are requested again after a second without a word, but data that the lobby
        // can't use are only requested again after the player has closed the alert.
        if (!enter_lobby_(user, data, relog)) return askToTryAgain(fetch);
        if (done) done();
      });
  if (request.sent()) return;
  // The unsent request is withdrawn before a new one is scheduled, so that the two don't both
  // bring an answer.
  request.withdraw();
  again();
}

void Launcher::askToTryAgain(std::function<void()> again) {
  const core::Language& language = client_.language;
  // The button's number is ignored, so closing the alert in any way tries again.
  client_.device.alertDialog([again = std::move(again)](int) { again(); }, language.tr(captions::error),
                             language.tr("Не удалось загрузить ваши данные. Попробуйте еще раз.",
                                         "Your data could not be loaded. Please try again."),
                             language.tr("ЕЩЕ РАЗ", "TRY AGAIN"));
}

void Launcher::sendPushId() {
  // Runs once, ten seconds after the login at the start. If the device has no id by then, nothing
  // is sent and no further attempt is scheduled here.
  if (const auto id = client_.device.pushNotificationID()) {
    client_.server.transport->enqueueRequest("push_id.store", {{"id", *id}});
  }
}

}  // namespace lobby
