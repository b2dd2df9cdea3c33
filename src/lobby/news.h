// What reaches the lobby unasked: pushes of the server, and the player's friends.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class News {
 public:
  explicit News(Client& client);

  // At each login, which has its own connection and its own friends
  void initServerCallbacks();
  void loadSocialUsermaps();

  void processServerNotification(const std::string& cmd, const runtime::Record& data);
  void onNewClanWarNotification(const std::string& id);
  runtime::Signal<> wars_change;  // his own begins or ends
  void onActiveClanWarFinished(const std::string& raw_clan_json);
  void onVipAccountStatusFetched(const runtime::Record& answer);

  // Sees to it that the session knows these profiles; false: the network doesn't tell.
  void requestSocialUserProfiles(const std::vector<std::string>& uids, std::function<void(bool)> on_end);

 private:
  void syncTime();

  Client& client_;
  double asked_at_ = 0;  // for the time; Unix time
  runtime::Listener notifications_, reconnections_, activate_listener_, resume_listener_;
};

}  // namespace lobby
