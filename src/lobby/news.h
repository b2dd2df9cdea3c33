// Keeps the client up to date with the server: handles its pushes, catches up on those that were missed while
// the connection was broken or the device in standby, and asks for changes that come with time.
#pragma once

#include <optional>
#include <string>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class News {
 public:
  explicit News(Client& client);

  void initServerCallbacks();  // must be called at each login, since the connection is a new one then
  void update();               // called once a frame; looks for changes that come with time

  // Dispatched when the player's own war has begun or ended
  runtime::Signal<> wars_change;

  // Each of these applies something that the server has sent: a push, or what only some of its answers
  // contain.
  void processServerNotification(const std::string& cmd, const runtime::Record& push);
  void onNewClanWarNotification(const std::string& id);  // of the clan war that has begun
  void onActiveClanWarFinished(const std::string& raw_clan_json);
  void onVipAccountStatusFetched(const runtime::Record& answer);

 private:
  void recoverFromStandby();
  void syncTime();
  void askForTime();
  void checkNewDay();
  void checkEndOfVip();

  Client& client_;
  double time_asked_at_ = 0;  // when the server was last asked for its time; Unix time
  // When VIP was last active (game clock). Not set once the server has been asked whether it was extended.
  std::optional<double> had_vip_at_;
  runtime::Listener notifications_, reconnections_, activate_listener_, resume_listener_;
};

}  // namespace lobby
