// Shows on the board where the selected card can be played: free cells light up, and cards are marked.
#pragma once

#include <vector>

namespace battle {

class CardCell;
class Game;

// Shows where the selected card can be played, and turns off all other lights and marks. With `alloff`,
// nothing stays lit or marked. `listToGlow` lights these cells instead of those that suit the selected card.
void ToggleCellsGlow(Game& game, bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);
inline void TurnOffCellsGlow(Game& game) { ToggleCellsGlow(game, /*alloff=*/true); }

}  // namespace battle
