// What the two sides of a duel can play, as far as the server knows: it deals the hands, knows the decks and
// hears what is drawn.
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

  // A card leaves a hand, for the board or for good, and the hand draws another one; "": none. Refuses cards
  // that can't be there, and then nothing has changed.
  void play(int side, const std::string& card, const std::string& drawn);
  void pass(int side, const std::string& card, const std::string& drawn);

 private:
  struct Side {
    std::multiset<std::string> hand, deck;
  };
  bool canComeBack(const std::string& card) const;

  const lobby::AllItemsDatabase& items_;
  std::array<Side, 2> sides_;
  std::set<std::string> laid_;  // on the board, at some time
};

}  // namespace server
