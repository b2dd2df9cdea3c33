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
  // Offers to add golden cards to the deck, and then begins the search. Returns false if there are none to
  // offer.
  bool offerGoldenCards();
  struct GoldenCards {
    std::vector<std::string> for_duel;     // those of the deck and the new ones
    std::vector<std::string> not_in_deck;  // only the new ones
  };
  GoldenCards chooseGoldenCards() const;
  void saveDeckWith(const std::vector<std::string>& cards, std::function<void()> on_saved);
  runtime::Record requestParams() const;
  void enqueue();
  void leaveQueue();
  void waitForOpponent();
  void requestBotIfDue();
  bool showBanner();  // returns false if the player gets no banner

  Client& client_;
  double bot_due_at_ = 0;  // when the server is asked for a bot, in seconds of the game clock
  bool accepts_bot_ = false;
};

}  // namespace lobby
