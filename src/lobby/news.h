// Keeps the client up to date with the server: handles its pushes, and catches up on those that were missed
// while the connection was broken or the device in standby.
#pragma once

#include <string>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class News {
 public:
  explicit News(Client& client);

  void initServerCallbacks();  // must be called at each login, since the connection is a new one then

  void processServerNotification(const std::string& cmd, const runtime::Record& data);
  void onNewClanWarNotification(const std::string& id);
  runtime::Signal<> wars_change;  // dispatched when the player's own war has begun or ended
  void onActiveClanWarFinished(const std::string& raw_clan_json);
  void onVipAccountStatusFetched(const runtime::Record& answer);

 private:
  void recoverFromStandby();
  void syncTime();
  void repeatTimeSync();

  Client& client_;
  double time_asked_at_ = 0;  // when the server was last asked for its time; Unix time
  runtime::Listener notifications_, reconnections_, activate_listener_, resume_listener_;
};

}  // namespace lobby
