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

// Places the cards that the opponent's game has placed. PredefineCardsOnFieldForDebugger has described them
// in its message. Throws std::exception if a description is invalid, or if a card doesn't fit.
void PlaceCardsOfOpponent(Game& game, const std::string& descriptions);

}  // namespace battle
