#include "battle/skills/choices.h"

#include <utility>

#include "battle/board/scene.h"

namespace battle {

std::vector<CardCell*> FreeCellsNear(const CardCell& centre, const std::vector<CardCell*>& among) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : among) {
    const bool isFree = cell->childCard == nullptr;
    const bool isOther = cell != &centre;
    if (isFree && isOther && withinReach(*cell, centre)) cells.push_back(cell);
  }
  return cells;
}

CardCell* PickFreeCellNear(const CardCell& centre, const std::string& unitsElement) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : FreeCellsNear(centre, centre.game.scene.unitCells)) {
    if (cell->Admits(unitsElement)) cells.push_back(cell);
  }
  return PickRandomCell(centre.game, std::move(cells));
}

}  // namespace battle
