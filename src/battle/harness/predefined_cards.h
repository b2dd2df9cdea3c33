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
  std::optional<Corners> corners{};  // if not set, the card's usual values are used
};

// Places the cards in both players' games. Does nothing unless `instigatorID` is the player of this game.
void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID);

// Places a card in this player's game only. Throws std::runtime_error if the card doesn't fit there.
void PlacePredefined(Game& game, const PredefinedCard& predefined);

}  // namespace battle
