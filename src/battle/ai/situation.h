// The board and the hand as the computer sees them when it decides. It plays side 1.
#pragma once

#include <vector>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

constexpr int playersSide = 0, ownSide = 1;

struct Situation {
  Situation(Game& game, int startHealth);

  Game& game;
  const int startHealth;  // its own, when the battle began

  // Cells, from the highest id down
  std::vector<CardCell*> emptyUnitsCells, emptySpellsCells;
  std::vector<CardCell*> safeCells, dangerCells;       // empty ones, by whether a unit of the player is near
  std::vector<CardObjectUnit*> ownUnits, playerUnits;  // on the board, in the order of their cells
  // Its hand, from the newest card on
  std::vector<CardObjectUnit*> handUnits;
  std::vector<CardObject*> handSpells, handGold, handWeapons;

  // Placing a unit without a thought
  std::vector<CardObjectUnit*> placeableUnits() const;  // hand units that some empty cell admits
  Placement placeAnywhere(CardObjectUnit* unit) const;  // empty without such a cell, or without a unit

  bool CellProtectedByMyCards(const CardCell* cell) const;  // by corners worth all its health

  // One by chance; none of an empty list.
  template <class Item>
  Item pick(const std::vector<Item>& list) const {
    const int index = game.random.RandomIndex(list.size());
    return index < 0 ? Item{} : list[index];
  }
};

// A unit beside a cell, and the corner that it shows to the cell.
struct Neighbour {
  int direction;
  CardObjectUnit* unit;
  int corner;
};
std::vector<Neighbour> neighbours(const CardCell& cell, int side);
int emptySides(const CardCell& cell);  // neighbouring cells without a card

// The corners of a hand unit once it lies in the cell: each neighbour of its side adds 1, spells of other
// elements take their power.
Corners projectedCorners(const CardObjectUnit& unit, const CardCell& cell);

bool IsSafeCard(const CardObjectUnit* unit);  // it can't hurt, or there is none
bool IsDangerousCard(const CardObjectUnit* unit);

}  // namespace battle
