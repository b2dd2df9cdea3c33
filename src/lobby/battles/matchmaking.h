// The search for an opponent of about the same strength.
#pragma once

#include "lobby/battles/golden_cards_offer.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Matchmaking {
 public:
  explicit Matchmaking(Client& client) : client_(client) {}

  void search();  // searches with a complete deck; otherwise asks the player to complete it

 private:
  runtime::Record requestParams() const;
  void enqueue();
  void leaveQueue();
  void waitForOpponent();
  void requestBotIfDue();
  bool showBanner();  // returns false if the player gets no banner

  Client& client_;
  GoldenCardsOffer golden_cards_{client_};
  double bot_due_at_ = 0;  // when the server is asked for a bot, in seconds of the game clock
  bool accepts_bot_ = false;
};

}  // namespace lobby
