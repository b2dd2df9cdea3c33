// Lets developers place cards on the board before a duel in the harness.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "battle/card_info.h"

namespace battle {

class Game;

struct PredefinedCard {
  std::string cardID;
  int cell = 0;  // index among the unit cells
  int team = 0;
  std::optional<Corners> corners{};  // not set: the card's own corners
};

// Places the cards on both boards. Does nothing if `instigatorID` isn't the player of this module.
void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID);

// Places a card on this board only. Throws std::runtime_error if it doesn't fit there.
void PlacePredefined(Game& game, const PredefinedCard& predefined);

}  // namespace battle
