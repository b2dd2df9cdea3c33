// Which cards both sides of a duel can play, as far as the server knows: it deals the hands, knows the decks,
// and is told which cards are drawn.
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

  // Removes a card from a hand, and adds the drawn one, or none if `drawn` is "". `play` puts the card on the
  // board; `pass` discards it, and may get "" instead. Throws a Refusal for cards that can't be there, and
  // then changes nothing.
  void play(int side, const std::string& card, const std::string& drawn);
  void pass(int side, const std::string& card, const std::string& drawn);

 private:
  struct Side {
    std::multiset<std::string> hand, deck;
  };
  bool canComeBack(const std::string& card) const;

  const lobby::AllItemsDatabase& items_;
  std::array<Side, 2> sides_;
  std::set<std::string> laid_;  // cards that have been on the board
};

}  // namespace server
