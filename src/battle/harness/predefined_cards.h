// Developers lay cards on the board before a duel of the harness.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "battle/card_info.h"

namespace battle {

class Game;

struct PredefinedCard {
  std::string cardID;
  int cell = 0;  // among the unit cells
  int team = 0;
  std::optional<Corners> corners{};  // none: those of the card
};

// On both boards, if the player of that id is the one of this module.
void PredefineCardsOnFieldForDebugger(Game& game, const std::vector<PredefinedCard>& cards,
                                      unsigned instigatorID);

// On this board. Throws std::runtime_error for a card that can't lie there.
void PlacePredefined(Game& game, const PredefinedCard& predefined);

}  // namespace battle
