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
  // The cells must know their present neighbours, which Mode::UpdateCells finds.
  Situation(Game& game, int startHealth);

  Game& game;
  const int startHealth;  // the computer's health when the battle began, a measure of its difficulty

  // Cells, by descending id
  std::vector<CardCell*> emptyUnitCells, emptySpellCells;
  // The same unit cells in two lists: those that are next to a unit of the player, and all others
  std::vector<CardCell*> emptyCellsBesideOpponents, emptyCellsAwayFromOpponents;
  std::vector<CardObjectUnit*> computersUnits, playersUnits;  // on the board, in the order of their cells
  // The computer's hand, newest card first
  std::vector<CardObjectUnit*> unitsInHand;
  std::vector<CardObject*> spellsInHand, goldenCardsInHand, weaponsInHand;

  // Placing units at random. Both functions draw random numbers.

  // Chooses a random cell for the unit. The result is empty if the unit is null or doesn't fit anywhere.
  Placement placeAnywhere(CardObjectUnit* unit) const;
  std::vector<CardObjectUnit*> placeableUnits() const;  // those units in the hand that fit somewhere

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
  void addEmptyCell(CardCell* cell);
  void addCardOfHand(CardObject* card);
};

// A unit next to a given cell
struct Neighbour {
  int direction;  // from the given cell to the unit
  CardObjectUnit* unit;
  int facingCorner;  // the value of the unit's corner that faces the given cell
};
// Each of these functions only considers units of one side, playersSide or computersSide.
std::vector<Neighbour> neighbours(const CardCell& cell, int side);
bool hasNeighbours(const CardCell& cell, int side);
int sumOfFacingCorners(const CardCell& cell, int side);  // the sum of Neighbour::facingCorner

int emptySides(const CardCell& cell);  // number of neighbouring cells without a card

// The corners that a unit of the hand would have in this cell: each neighbour of its side adds 1, and spells
// of other elements subtract their power.
Corners cornersAfterPlacing(const CardObjectUnit& unit, const CardCell& cell);

// Whether the unit is only on the computer's side because of voodoo or banish. A weapon or another marker
// would replace theirs, and so return the unit to the player.
bool isStolen(const CardObjectUnit& unit);
bool IsSafeCard(const CardObjectUnit* unit);  // true if the unit is null, immune or frozen
// Whether the unit has a skill or mark that helps its side when it is hit
bool IsDangerousCard(const CardObjectUnit* unit);

}  // namespace battle
