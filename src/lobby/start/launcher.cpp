#include "lobby/start/launcher.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/start/preloader.h"
#include "platform/login_platform.h"

namespace lobby {

using platform::ApplicationPlatform;
using platform::LoginPlatform;
using runtime::Record;

// All in milliseconds
static constexpr double between_login_attempts = 50, pause_before_repeating = 1000,
                        until_login_is_repeated = 10000, push_id_delay = 10000,
                        until_delay_is_explained = 5000;
static constexpr int max_profile_requests = 10;  // to a social network

Launcher::Launcher(Client& client, EnterLobby entered)
    : client_(client),
      enter_lobby_(std::move(entered)),
      later_(client.application.timers),
      final_notice_(client) {}
Launcher::~Launcher() = default;

void Launcher::start() {
  accounts_ = accountsOfDevice(client_);
  accounts_to_try_ = accountsToTry(accounts_, client_.options.last_account_id.get());
  // The store comes first, because the lobby shows its prices.
  const auto store_prices_and_log_in = [this](const std::string* price_list) {
    Record prices;  // null if the store has no price list
    if (price_list) prices = runtime::parseOrNull(*price_list);
    client_.store_prices = runtime::share(std::move(prices));
    nextLoginAttempt();
  };
  client_.store.initializeInAppPurchase(store_prices_and_log_in);
}

// Tries to log in to the first account of `accounts_to_try_`. If it rejects the player, continues with the
// next.
void Launcher::nextLoginAttempt() {
  const auto try_first_account = [this] {
    const UserAccountBundle& account = *accounts_to_try_.front();  // owned by `accounts_`
    const bool is_last_account = accounts_to_try_.size() == 1;
    if (!is_last_account) accounts_to_try_.erase(accounts_to_try_.begin());  // the last one is always retried

    const auto on_result = [this, &account](const std::optional<User>& user) {
      if (user) {
        finishFirstLogin(account, *user);
      } else {
        nextLoginAttempt();
      }
    };
    tryToLogin(account, on_result);
  };
  later_.after(between_login_attempts, try_first_account);
}

// Called when the server has accepted the player. Fetches the player's data and shows the lobby.
void Launcher::finishFirstLogin(const UserAccountBundle& account, const User& user) {
  // Names the player in pending purchases that have no payload.
  const std::uint32_t login_platform = account.login_api->loginPlatform();
  client_.store.setFallbackPayload(platform::InappPurchaseAttachment::MakePayload(login_platform, user.uid));
  // Selects the options and unanswered requests of this account on this server.
  client_.options.setAccountId(user.uid, client_.server.transport->serverId());
  // Reports after a while under which id the device receives push notifications.
  push_id_report_ = {client_.application.timers, push_id_delay, [this] { sendPushId(); }};
  fetchOwnData(user, /*relog=*/false, /*on_done=*/{});
}

// `account` is one of `accounts_`, which exist as long as the launcher, so the callback may refer to it.
void Launcher::switchAccount(const UserAccountBundle& account, std::function<void(bool)> answer) {
  const auto on_result = [this, &account, answer = std::move(answer)](const std::optional<User>& user) {
    const bool is_rejected = !user;
    if (is_rejected) {
      account.login_api->logout();  // otherwise the next start might try this account first
      return answer(false);
    }
    fetchOwnData(*user, /*relog=*/true, [answer] { answer(true); });
  };
  tryToLogin(account, on_result);
}

// Login

// Logs in to the account's platform, and with its proof to the game server. `account` is one of `accounts_`,
// so the callback may refer to it.
void Launcher::tryToLogin(const UserAccountBundle& account, LoginCallback answer) {
  const auto on_result = [this, &account, answer = std::move(answer)](bool logged_in, const Record& proof) {
    if (!logged_in) return answer(std::nullopt);
    requestProfile(account, runtime::share(proof), answer);
  };
  account.login_api->login(on_result);
}

// Fetches the player's profile, and then connects to the game server. Gives up after some attempts, except
// for the device's own account.
void Launcher::requestProfile(const UserAccountBundle& account, runtime::RecordPtr proof,
                              LoginCallback answer, int attempt) {
  const auto handle_profile = [=, this, &account](const std::optional<User>& user) {
    if (user) {
      const Login login{&account, proof, *user};
      return connect(login, /*previous=*/login_, answer);
    }

    client_.track.CustomEvent(platform::Metric::REQUEST_MY_PROFILE_FAILED);
    const bool is_device_account = &account == &accounts_.front();
    const bool gives_up = attempt >= max_profile_requests && !is_device_account;
    if (gives_up) {
      client_.application.log.write(account.title + " returned no player id: login rejected");
      return answer(std::nullopt);
    }
    client_.application.log.once(account.title + ": waiting for the player's profile in this network");
    const auto retry = [=, this, &account] { requestProfile(account, proof, answer, attempt + 1); };
    later_.after(pause_before_repeating, retry);
  };
  account.social_api->requestUserLoggedIn(handle_profile);
}

// Connects to the game server. `previous` is the login to which the player returns after a rejection; it has
// no account if there is none, such as at the game's start. `answer` is called once, after the first login or
// when it has failed for good, but not if the game needs an update. A lost connection repeats the login by
// itself.
void Launcher::connect(Login login, Login previous, LoginCallback answer) {
  login_ = std::move(login);
  previous_login_ = std::move(previous);
  login_answer_ = std::move(answer);
  replaceConnection();
  const auto explain_missing_answer = [this] {
    explainDelay({"Сервер пока не ответил. Игра продолжает попытки.",
                  "The server hasn't answered yet. The game keeps trying."});
  };
  no_answer_notice_ = {client_.application.timers, until_delay_is_explained, explain_missing_answer};

  const auto handle_connection = [this](bool is_reconnection) { handleConnection(is_reconnection); };
  const auto handle_login_error = [this](const std::string& error) {
    handleLoginError(error);
    return false;  // the connection mustn't retry at once
  };
  client_.server.transport->start(handle_connection, handle_login_error);
}

// Called when the server has accepted the login.
void Launcher::handleConnection(bool is_reconnection) {
  if (is_reconnection) return;
  hideDelay();
  const UserAccountBundle* previous_account = previous_login_.account;
  const bool has_changed_account = previous_account && previous_account != login_.account;
  if (has_changed_account) previous_account->login_api->logout();
  const LoginCallback answer = std::exchange(login_answer_, nullptr);
  later_.inNextTurn([user = login_.user, answer] { answer(user); });
}

// Called when the server has rejected the login, or one that the connection has repeated.
void Launcher::handleLoginError(const std::string& error) {
  hideDelay();
  client_.application.log.once("The server refuses the login: " + error);
  const bool was_logged_in = !login_answer_;
  if (error == "update_required") {
    final_notice_.askForUpdate();
  } else if (!was_logged_in) {
    handleRejection(error);
  } else if (error != "later") {  // after that error, the connection repeats the login by itself
    endSession("server.error", {{"__error_code", error}});
  }
}

// Describes the current login for the connection: which server to ask, and who the player is.
net::BayeuxServerConfig Launcher::serverConfig() const {
  const std::uint32_t login_platform = login_.account->login_api->loginPlatform();
  const std::uint32_t app_platform = client_.device.appPlatform();
  const std::string project(platform::StaticConfig::PROJECT_ID);
  const std::string version = platform::StaticConfig::USE_DEV_SERVLET ? "_dev" : "_release";
  net::BayeuxServerConfig config;
  config.SERVER_PROTOCOL = project + version;
  config.BALANCER_URL = client_.config.BALANCER_BASE + config.SERVER_PROTOCOL + "/selector/";
  config.LOGIN_PLATFORM_ID = LoginPlatform::shortcodes[login_platform];
  config.STAGING_APP = client_.config.STAGING_APP;
  // These are ids from two unrelated lists, but the server expects this comparison.
  if (login_platform != app_platform) {
    config.NATIVE_PLATFORM_ID = ApplicationPlatform::shortcodes[app_platform];
    if (config.STAGING_APP) *config.NATIVE_PLATFORM_ID += "_dev";
  }
  config.VIEWER_ID = login_.user.uid;
  config.AUTH_DATA = login_.proof;
  config.TRAFFIC_MARK = trafficMark(login_platform);
  config.LANG_CODE = client_.language.code();
  config.APP_VERSION = client_.device.appVersion().value_or("");
  return config;
}

// Creates a connection for the current login. The caller has to start it.
void Launcher::replaceConnection() {
  const net::BayeuxServerConfig config = serverConfig();
  std::shared_ptr<net::BayeuxServerBackend>& transport = client_.server.transport;
  if (transport) transport->stop();
  // The old connection is destroyed later, because one of its callbacks may be running.
  client_.application.destroyLater(std::move(transport));
  transport =
      std::make_shared<net::BayeuxServerBackend>(client_.application, client_.http, client_.web, config);
  transport->askIfFighting = [this] { return client_.battles.running(); };

  const auto handle_push = [this](const Record& push) {
    const std::string cmd = runtime::toText(runtime::member(push, "__cmd"));
    const bool ends_session =
        cmd == "server.error" || cmd == "session.conflict" || cmd == "session.admin_closed";
    if (ends_session) endSession(cmd, push);
  };
  push_listener_ = transport->notifications.add(handle_push);
}

// Decides what follows when the server has rejected the player's login.
void Launcher::handleRejection(const std::string& error) {
  const bool is_account_switch = previous_login_.account != nullptr;
  const bool is_temporary = error == "later";
  const bool is_device_account = login_.account == &accounts_.front();
  if (is_account_switch) {
    // Whatever the error is, the player can go on with the previous account.
    later_.inNextTurn([this] { returnToPreviousAccount(); });
  } else if (is_temporary) {
    // The connection repeats the login by itself, and `login_answer_` continues to wait.
    explainDelay({"Сервер пока не может вас впустить. Игра спросит его снова.",
                  "The server can't let you in right now. The game will ask again."});
  } else if (is_device_account) {
    // Unlike others, the device's own account isn't given up. Its login is repeated here.
    explainDelay({"Сервер не узнает это устройство. Игра спросит его снова.",
                  "The server doesn't know this device. The game will ask again."});
    const auto repeat_login = [this, answer = login_answer_] { connect(login_, /*previous=*/{}, answer); };
    later_.after(until_login_is_repeated, repeat_login);
  } else {
    later_.inNextTurn([this, answer = login_answer_] {
      login_ = {};
      answer(std::nullopt);  // the caller tries the next account
    });
  }
}

// Logs in to the previous account again, and then reports the rejection of the new one.
void Launcher::returnToPreviousAccount() {
  const auto report_rejection = [answer = login_answer_] { answer(std::nullopt); };
  const auto on_result = [=, this](const std::optional<User>& user) {
    const bool is_rejected_too = !user;
    if (is_rejected_too) return report_rejection();
    fetchOwnData(*user, /*relog=*/true, /*on_done=*/report_rejection);
  };
  connect(previous_login_, /*previous=*/{}, on_result);
}

void Launcher::explainDelay(core::Text reason) {
  PreloaderScreen* loading_screen = client_.preloader.get();  // null once the lobby is shown
  if (loading_screen) loading_screen->say(client_.language.tr(reason));
}

void Launcher::hideDelay() {
  no_answer_notice_.cancel();
  explainDelay({"", ""});  // clears the explanation
}

// Returns a mark that tells the server where the player comes from. For the referrer "ad7" and a Facebook
// login, whose code is "fb":
//                                          with referrer   without
//   login of another platform              "fb_ad7"        "fb"
//   login of the platform the game is on   "ad7"           "default_en_US"
std::optional<std::string> Launcher::trafficMark(std::uint32_t login_platform) const {
  const std::string login(LoginPlatform::shortcodes[login_platform]);
  const std::optional<std::string> referrer = client_.device.installSourceReferrer();
  const bool is_own_platform = login == ApplicationPlatform::shortcodes[client_.device.appPlatform()];
  if (!is_own_platform && referrer) return login + "_" + *referrer;
  if (!is_own_platform) return login;
  if (referrer) return referrer;

  std::string language = client_.application.device.language;  // such as "en-US"
  std::replace(language.begin(), language.end(), '-', '_');
  return "default_" + language;
}

// Called when the server has ended the session. `cmd` is its push, or "server.error" if it has rejected a
// login that was repeated.
void Launcher::endSession(const std::string& cmd, const Record& push) {
  if (cmd == "server.error") client_.track.CustomEvent(platform::Metric::SERVER_ERROR);
  if (cmd == "session.conflict") client_.track.CustomEvent(platform::Metric::SESSION_CONFLICT);
  client_.server.Suspend();  // no more requests are sent
  later_.clear();
  no_answer_notice_.cancel();
  if (client_.device.mobile()) client_.application.canExecuteInBackground = false;
  const bool is_loading = client_.preloader != nullptr;
  if (is_loading) client_.server.transport->stop();  // otherwise the connection might still log in
  final_notice_.showSessionEnd(cmd, push);
}

// The player's own data

// Fetches the player's data until they have been received, and shows the lobby with them. `relog` is true if
// the player has switched to this account. `on_done` may be empty.
void Launcher::fetchOwnData(const User& user, bool relog, std::function<void()> on_done) {
  const auto retry = [=, this] { fetchOwnData(user, relog, on_done); };
  const auto retry_later = [=, this] { later_.after(pause_before_repeating, retry); };
  const auto handle_answer = [=, this](const runtime::RecordPtr& data) {
    if (!data) return retry_later();
    const bool is_usable = enter_lobby_(user, data, relog);
    if (!is_usable) return askToTryAgain(retry);
    if (on_done) on_done();
  };

  // Unanswered reports are sent again here, because the server ends the player's last duel with this request.
  const Record duel_reports = client_.requests.storedReports("duel.commands");
  net::SentRequest request = client_.server.transport->enqueueRequest(
      "users.fetch_own_data", {{"duel_reports", duel_reports}}, handle_answer);
  if (!request.sent()) {
    request.ignoreAnswer();
    retry_later();
  }
}

void Launcher::askToTryAgain(std::function<void()> retry) {
  const auto on_button = [retry = std::move(retry)](int) { retry(); };
  const core::Language& language = client_.language;
  client_.device.alertDialog(on_button, language.tr(captions::error),
                             language.tr("Не удалось загрузить ваши данные. Попробуйте еще раз.",
                                         "Your data could not be loaded. Please try again."),
                             language.tr("ЕЩЕ РАЗ", "TRY AGAIN"));
}

// Sends the id under which this device receives push notifications.
void Launcher::sendPushId() {
  const std::optional<std::string> id = client_.device.pushNotificationID();
  if (id) client_.server.transport->enqueueRequest("push_id.store", {{"id", *id}});
}

}  // namespace lobby
