// Shows on the board where the selected card can be played: free cells light up, and cards are marked.
#pragma once

#include <vector>

namespace battle {

class CardCell;
class Game;

// Lights the cells of `listToGlow`, or without a list those in which the selected card can be placed. With
// `alloff`, turns off all lights instead.
void ToggleCellsGlow(Game& game, bool alloff = false, const std::vector<CardCell*>* listToGlow = nullptr);
void TurnOffCellsGlow(Game& game);

}  // namespace battle
