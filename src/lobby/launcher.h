// Brings a player in: the login accounts of this device, the login itself, and the player's own data.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/language.h"
#include "platform/facebook_mobile_api.h"
#include "platform/google_play_games_api.h"
#include "platform/social_network.h"
#include "platform/steam_social_api.h"
#include "platform/vkontakte_mobile_api.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

// One login account that the player can choose.
struct UserAccountBundle {
  std::string title;
  std::shared_ptr<platform::ILoginPlatformAPI> login_api;
  std::shared_ptr<platform::ISocialNetworkAPI> social_api;
  std::string community_uri;  // of the game on that network; "": none
};

// Nothing here gives up: what fails is tried again, and the preloader stays meanwhile and says why. Only the
// server can end a session for good.
class Launcher {
 public:
  using User = platform::SocialNetworkUser;
  // What the player's own data are handed to: once at the start and after each change of the account. False:
  // they can't be used, and the player is asked whether to try again.
  using EnterLobby = std::function<bool(const User& me, const runtime::RecordPtr& data, bool relog)>;

  Launcher(Client& client, EnterLobby entered);
  ~Launcher();

  void start();

  // Accounts, the device's own first
  const std::vector<UserAccountBundle>& accounts() const { return accounts_; }
  const UserAccountBundle* currentAccount() const { return login_.account; }  // none before the first login
  // False: refused, and everything is as before.
  void switchAccount(const UserAccountBundle& account, std::function<void(bool done)> answer);

 private:
  using LoginCallback = std::function<void(const std::optional<User>&)>;  // none: refused
  void makeAccounts();
  std::shared_ptr<platform::SteamSocialAPI> steamNetwork();
  std::vector<const UserAccountBundle*> candidates() const;
  void nextLoginAttempt();
  void tryToLogin(const UserAccountBundle& account, LoginCallback answer);
  void requestProfile(const UserAccountBundle& account, runtime::RecordPtr proof, LoginCallback answer,
                      int attempt = 1);
  struct Login {
    const UserAccountBundle* account = nullptr;
    runtime::RecordPtr proof = {};
    User user = {};
  };
  void connect(const Login& login, const LoginCallback& answer);
  void explain(core::Text delay);  // on the loading picture
  void handleRejection(const std::string& error, const Login& former, const LoginCallback& answer);
  void fetchOwnData(const User& user, bool relog, std::function<void()> done);
  void sendPushId();
  void endSession(const std::string& cmd, const runtime::Record& push);
  void askForUpdate();
  void insist(std::string title, std::string text, std::function<void(bool isTold)> act);
  void askToTryAgain(std::function<void()> again);
  std::optional<std::string> trafficMark(std::uint32_t loginPlatform) const;

  Client& client_;
  EnterLobby enter_lobby_;
  std::vector<UserAccountBundle> accounts_;
  std::vector<const UserAccountBundle*> candidates_;
  Login login_;
  runtime::DelayedCalls later_;
  runtime::DelayedCall push_id_, unreachable_notice_;
  runtime::Listener pushes_;
};

}  // namespace lobby
