// The arena: duels for coins. Players offer a bet, others take it up. Opened by `Navigator::showArena`.
#pragma once

#include <string>

#include "core/language.h"
#include "lobby/requests/requests.h"
#include "lobby/screens/screen_arena.h"
#include "net/bayeux_client.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class Arena {
 public:
  explicit Arena(Client& client);
  void showArena();

 private:
  void enterRoom();  // subscribes to changes of the offers
  void readRoom(const std::string& text);
  void createOffer();
  void acceptOffer(std::size_t place);
  struct Bet {
    std::uint32_t coins;
    const char* command;
    const char* field;  // the command's parameter, and its value
    std::uint32_t value;
    core::Text rejected_text;
    std::uint32_t success_metric;
  };
  // Makes the bet if the player has enough coins, and then waits for the opponent.
  void makeBet(const Bet& bet);
  void sendBet(const Bet& bet, const Requests::Price& agreed);
  void explainRejection(const Bet& bet, const runtime::Record& answer);
  void withdrawBet();
  void waitForOpponent();

  Client& client_;
  Screen_Arena::Offers offers_;
  net::Subscription room_;
  runtime::Listener room_reconnection_;  // renews the subscription
};

}  // namespace lobby
