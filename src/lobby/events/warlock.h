// The warlock's game: catalysts for a chance to win shards of one of his cards. Opened by
// `Navigator::showWarlock`.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/requests.h"

namespace lobby {

class Client;
class Screen_WarlockEvent;

class Warlock {
 public:
  explicit Warlock(Client& client);
  void showWarlock();

 private:
  std::string findOfferedCard() const;  // the card of this hour, or "" if there is none
  void refill_attempt();
  void setClickHandlers();
  void updateScreen();
  void showOfferedCard();
  void showWaiting(bool after_reveal);
  void bet();
  void requestPrize(const Requests::Price& agreed);
  void takePrize(const runtime::Record& answer);
  void shuffle();
  void on_reveal(std::size_t cup);
  std::uint32_t price() const;

  Client& client_;
  std::string offered_card_;  // its id, or "" if no card can be won
  // The card that the player has won, or "" for nothing. Only set between the bet and the choice of a cup.
  std::optional<std::string> hidden_prize_;
};

}  // namespace lobby
