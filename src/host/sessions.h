// Creates sessions for battles without the lobby.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "bridge/session.h"
#include "runtime/application.h"
#include "runtime/typeface.h"

namespace host {

// Loads what every session contains: the card database, pictures and sounds. Throws std::runtime_error.
bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards = nullptr);

class Sessions {
 public:
  explicit Sessions(runtime::Application& application);

  // The session that the lobby would create for this kind of battle. Throws std::runtime_error if there is no
  // such kind.
  bridge::Session make(const std::string& name = "practice");  // such as "pvp", see bridge::battles
  void drawPlayers(bridge::Session& session);  // draws name plates and avatars; the names must be set before

 private:
  using Cards = std::vector<std::string>;
  void dealCards(bridge::Session& session);
  void preparePractice(bridge::Session& session);
  void prepareDuel(bridge::Session& session);
  void prepareRaid(bridge::Session& session);
  void prepareTitan(bridge::Session& session);
  void prepareMortal(bridge::Session& session);
  void preparePower(bridge::Session& session);
  void prepareDungeon(bridge::Session& session);

  template <class Entry>
  Cards randomCards(const std::vector<Entry>& entries, int minCopies,
                    const std::function<int(const bridge::CardEntry&)>& chooseNumCopies);
  Cards openingHand(Cards units, Cards supports);
  Cards raidHand();
  Cards takeThreeBest(std::vector<bridge::UnitEntry>& units, int corner, int oppositeCorner);
  template <class Card>
  Card takeRandom(std::vector<Card>& from);  // removes a random card from the list and returns it
  int randomBetween(int least, int most);    // both limits are possible

  runtime::Application& application_;
  bridge::Session sessionTemplate_;
  const runtime::Typeface typeface_;
};

}  // namespace host
