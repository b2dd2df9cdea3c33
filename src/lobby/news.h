// Handles the server's pushes, and loads the player's friends from the social network.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/social_network.h"
#include "runtime/record.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class GameSession;

class News {
 public:
  explicit News(Client& client);

  // initServerCallbacks and loadSocialUsermaps must be called at each login, since the connection and the
  // friends are different then.
  void initServerCallbacks();
  void loadSocialUsermaps();

  void processServerNotification(const std::string& cmd, const runtime::Record& data);
  void onNewClanWarNotification(const std::string& id);
  runtime::Signal<> wars_change;  // dispatched when the player's own war has begun or ended
  void onActiveClanWarFinished(const std::string& raw_clan_json);
  void onVipAccountStatusFetched(const runtime::Record& answer);

  // Loads those profiles that the session doesn't contain yet. `on_end` gets false if the network didn't
  // answer.
  void requestSocialUserProfiles(const std::vector<std::string>& uids, std::function<void(bool)> on_end);

 private:
  void recoverFromStandby();
  void syncTime();
  void repeatTimeSync();
  using Users = platform::ISocialNetworkAPI::Users;
  void showFriendsAndFindPlayers(const std::weak_ptr<GameSession>& session, const Users& authorized,
                                 const Users& all);
  void showFriends(const std::weak_ptr<GameSession>& session, const Users& players, const Users& all);

  Client& client_;
  double time_asked_at_ = 0;  // when the server was last asked for its time; Unix time
  runtime::Listener notifications_, reconnections_, activate_listener_, resume_listener_;
};

}  // namespace lobby
