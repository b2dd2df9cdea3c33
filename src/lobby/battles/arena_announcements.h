// Notifies players of the top league when somebody offers a duel in the arena, at most every 30 seconds.
#pragma once

#include <limits>
#include <string>

#include "net/bayeux_client.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class ArenaAnnouncements {
 public:
  explicit ArenaAnnouncements(Client& client) : client_(client) {}
  void subscribeToArenaOffers();  // to be called at each login of such a player

 private:
  void announce(const std::string& text);

  Client& client_;
  net::Subscription new_offers_;
  runtime::Listener reconnection_;  // renews the subscription
  double last_announcement_at_ = -std::numeric_limits<double>::infinity();
};

}  // namespace lobby
