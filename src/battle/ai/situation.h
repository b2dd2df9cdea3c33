// The board and the computer's hand at the time of a decision. The computer plays side 1.
#pragma once

#include <vector>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

constexpr int playersSide = 0, computersSide = 1;

struct Situation {
  Situation(Game& game, int startHealth);

  Game& game;
  const int startHealth;  // the computer's health when the battle began, a measure of its difficulty

  // Cells, by descending id
  std::vector<CardCell*> emptyUnitsCells, emptySpellsCells;
  // Empty unit cells: dangerCells are next to a unit of the player, safeCells aren't
  std::vector<CardCell*> safeCells, dangerCells;
  std::vector<CardObjectUnit*> computersUnits, playersUnits;  // on the board, in the order of their cells
  // The computer's hand, newest card first. Debuffs are spells, and specials are golden cards.
  std::vector<CardObjectUnit*> handUnits;
  std::vector<CardObject*> handDebuffs, handSpecials, handWeapons;

  // Placing units at random
  std::vector<CardObjectUnit*> placeableUnits() const;  // units in the hand that fit into some empty cell
  // Chooses a random cell for the unit. The result is empty if the unit is null or doesn't fit anywhere.
  Placement placeAnywhere(CardObjectUnit* unit) const;

  // Whether the computer's units protect the cell by the corners with which they face it
  bool CellProtectedByMyCards(const CardCell* cell) const;

  // A random item of the list, or a null one if the list is empty.
  template <class Item>
  Item pickRandom(const std::vector<Item>& list) const {
    const int index = game.random.RandomIndex(list.size());
    return index < 0 ? Item{} : list[index];
  }

 private:
  void addCell(CardCell* cell);
  void addCardOfHand(CardObject* card);
};

// A unit in a neighbouring cell
struct Neighbour {
  int direction;  // from this cell to the neighbour
  CardObjectUnit* unit;
  int facingCorner;  // the value of the unit's corner that faces this cell
};
std::vector<Neighbour> neighbours(const CardCell& cell, int side);
bool hasNeighbours(const CardCell& cell, int side);
int sumOfFacingCorners(const CardCell& cell, int side);
int emptySides(const CardCell& cell);  // number of neighbouring cells without a card

// The corners that a unit of the hand would have in this cell: each neighbour of its side adds 1, and spells
// of other elements subtract their power.
Corners cornersAfterPlacing(const CardObjectUnit& unit, const CardCell& cell);

bool IsSafeCard(const CardObjectUnit* unit);  // true if the unit is null, immune or frozen
bool IsDangerousCard(const CardObjectUnit* unit);

}  // namespace battle
