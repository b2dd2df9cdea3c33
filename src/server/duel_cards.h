// Which cards both sides of a duel can play, by what the server knows: dealt hands, decks, and drawn cards.
#pragma once

#include <array>
#include <set>
#include <string>

#include "runtime/record.h"

namespace lobby {
class AllItemsDatabase;
}

namespace server {

class DuelCards {
 public:
  DuelCards(const lobby::AllItemsDatabase& items, const runtime::Record& battle);

  // Both replace a card in a player's hand by the drawn one. `play` puts the card on the board, `pass`
  // discards it. `drawn` is "" if no card is drawn, and `card` is "" if a player passes without discarding
  // one. If a card can't be in the hand or deck, they throw a Refusal and change nothing.
  void play(int side, const std::string& card, const std::string& drawn);
  void pass(int side, const std::string& card, const std::string& drawn);

 private:
  struct Side {
    std::multiset<std::string> presumedHand, deck;  // effects may have moved cards since
  };
  bool mayComeFromEffect(const std::string& card) const;

  const lobby::AllItemsDatabase& items_;
  std::array<Side, 2> sides_;
  std::set<std::string> played_;  // cards that have been on the board
};

}  // namespace server
