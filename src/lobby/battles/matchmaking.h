// The search for an opponent of about the same strength.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace lobby {

class Client;

class Matchmaking {
 public:
  explicit Matchmaking(Client& client) : client_(client) {}

  void search();  // searches with a complete deck; otherwise asks the player to complete it

 private:
  bool requireAllUnits();
  // Offers to add golden cards to the deck. Returns false if there are none to offer.
  bool offerGoldenCards();
  void saveDeckWith(const std::vector<std::string>& cards, std::function<void()> on_saved);
  runtime::Record requestParams(bool bot) const;
  void enqueue();
  void leave();
  void wait();
  bool showBanner();

  Client& client_;
  double bot_due_at_ = 0;  // when the server is asked for a bot
  bool accepts_bot_ = false;
};

}  // namespace lobby
