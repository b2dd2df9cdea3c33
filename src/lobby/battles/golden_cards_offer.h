// Before a duel, offers to fill the deck's free places with golden cards that the player owns.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace lobby {

class Client;

class GoldenCardsOffer {
 public:
  explicit GoldenCardsOffer(Client& client) : client_(client) {}

  // Calls `on_decided` when the player has accepted or declined the cards, or at once if there are none to
  // offer. It isn't called if the player goes to the deck editor instead.
  void offer(std::function<void()> on_decided);

 private:
  struct Cards {
    std::vector<std::string> for_duel;     // those of the deck and the new ones
    std::vector<std::string> not_in_deck;  // only the new ones
  };
  std::vector<std::string> cardsNeededForFusing() const;
  Cards choose() const;
  void saveDeckWith(const std::vector<std::string>& cards, std::function<void()> on_answer);

  Client& client_;
};

}  // namespace lobby
