// Chooses the cards of battles without the lobby.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "bridge/session.h"
#include "runtime/random.h"

namespace host {

class CardDealer {
 public:
  explicit CardDealer(runtime::Random& random) : random_(random) {}

  // Sets the decks and hands of both sides, so that they suit the rules of the session's mode. Replays and
  // dungeons have no decks, but a record that contains their cards. The tutorial has its own cards.
  void deal(bridge::Session& session);

  using Cards = std::vector<std::string>;  // ids

 private:
  void preparePractice(bridge::Session& session);
  void prepareDuel(bridge::Session& session);
  void prepareRaid(bridge::Session& session);
  void prepareTitan(bridge::Session& session);
  void prepareMortal(bridge::Session& session);
  void preparePower(bridge::Session& session);
  void prepareReplay(bridge::Session& session);
  void prepareDungeon(bridge::Session& session);

  template <class Entry>
  Cards randomCards(const std::vector<Entry>& entries, int minCopies,
                    const std::function<int(const bridge::CardEntry&)>& chooseNumCopies);
  Cards openingHand(Cards units, Cards supports);
  Cards raidHand(const bridge::CardDatabase& cards);
  Cards takeThreeBest(std::vector<bridge::UnitEntry>& units, int corner, int oppositeCorner);
  template <class Card>
  Card takeRandom(std::vector<Card>& from);  // removes a random card from the list and returns it
  int randomBetween(int least, int most);    // both limits are possible

  runtime::Random& random_;
};

}  // namespace host
