// Logs the player in: chooses one of the device's login accounts, connects to the game server and fetches the
// player's data.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/language.h"
#include "lobby/start/final_notice.h"
#include "lobby/start/login_accounts.h"
#include "net/bayeux_server_backend.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

// Failed steps are retried until the login succeeds; meanwhile the loading screen stays open and shows the
// reason. Only the server can end a session for good.
class Launcher {
 public:
  using User = platform::SocialNetworkUser;
  // Called with the player's data after the first login and after each switch to another account. Returns
  // false if they can't be used; then the player is asked to try again.
  using EnterLobby = std::function<bool(const User& me, const runtime::RecordPtr& data, bool relog)>;

  Launcher(Client& client, EnterLobby entered);
  ~Launcher();

  void start();

  // Accounts, the device's own first
  const std::vector<UserAccountBundle>& accounts() const { return accounts_; }
  const UserAccountBundle* currentAccount() const { return login_.account; }  // null before the first login
  std::size_t currentAccountIndex() const { return login_.account - accounts_.data(); }  // in `accounts()`
  // `answer` gets false if the login was rejected; then the previous account stays in use.
  void switchAccount(const UserAccountBundle& account, std::function<void(bool done)> answer);

 private:
  // Called with the player's profile, or with std::nullopt if the login was rejected.
  using LoginCallback = std::function<void(const std::optional<User>&)>;
  void nextLoginAttempt();
  void finishFirstLogin(const UserAccountBundle& account, const User& user);
  void tryToLogin(const UserAccountBundle& account, LoginCallback answer);
  void requestProfile(const UserAccountBundle& account, runtime::RecordPtr proof, LoginCallback answer,
                      int attempt = 1);
  struct Login {
    const UserAccountBundle* account = nullptr;
    runtime::RecordPtr proof = {};
    User user = {};
  };
  void connect(Login login, Login previous, LoginCallback answer);
  void handleConnection(bool is_reconnection);
  void handleLoginError(const std::string& error);
  net::BayeuxServerConfig serverConfig() const;
  void replaceConnection();
  void explainDelay(core::Text reason);  // on the loading screen
  void hideDelay();
  void handleRejection(const std::string& error);
  void returnToPreviousAccount();
  void fetchOwnData(const User& user, bool relog, std::function<void()> on_done);
  void sendPushId();
  void endSession(const std::string& cmd, const runtime::Record& push);
  void askToTryAgain(std::function<void()> retry);
  std::optional<std::string> trafficMark(std::uint32_t login_platform) const;

  Client& client_;
  EnterLobby enter_lobby_;
  std::vector<UserAccountBundle> accounts_;
  std::vector<const UserAccountBundle*> accounts_to_try_;
  Login login_;
  Login previous_login_;  // to which the player returns if `login_` is rejected; without account if none
  LoginCallback login_answer_;  // waits for the server's decision; null once the server has accepted `login_`
  runtime::DelayedCalls later_;
  FinalNotice final_notice_;
  runtime::DelayedCall push_id_report_, no_answer_notice_;
  runtime::Listener push_listener_;
};

}  // namespace lobby
