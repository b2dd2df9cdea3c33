#include "battle/ai/situation.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/placement.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "runtime/lists.h"

namespace battle {

static constexpr std::array dangerousCards{"c_green_minotaur", "c_red_spidy", "c_blue_mermaid",
                                           "c_green_troll", "c_yellow_shadow"};

Situation::Situation(Game& game, int startHealth) : game(game), startHealth(startHealth) {
  // Many strategies choose the first of equal moves: the highest cell id, then the newest card.
  for (CardCell* cell : std::views::reverse(game.scene.cells)) addCell(cell);
  for (CardObject* card : std::views::reverse(game.gui.enemyHub()->list())) addCardOfHand(card);
}

// Adds the cell to the lists of empty cells, or its unit to those of units.
void Situation::addCell(CardCell* cell) {
  const bool isEmpty = cell->childCard == nullptr;
  if (isEmpty) return addEmptyCell(cell);
  CardObjectUnit* unit = unitOn(cell);
  if (!unit) return;  // a spell
  if (unit->team == computersSide) {
    computersUnits.push_back(unit);
  } else {
    playersUnits.push_back(unit);
  }
}

void Situation::addEmptyCell(CardCell* cell) {
  if (!cell->isForUnits()) {
    emptySpellCells.push_back(cell);
    return;
  }
  emptyUnitCells.push_back(cell);
  if (hasNeighbours(*cell, playersSide)) {
    emptyCellsBesideOpponents.push_back(cell);
  } else {
    emptyCellsAwayFromOpponents.push_back(cell);
  }
}

void Situation::addCardOfHand(CardObject* card) {
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unitsInHand.push_back(unit);
  } else if (card->cardInfo->kind == CardInfo::ID_DEBUFF) {
    spellsInHand.push_back(card);
  } else if (card->cardInfo->kind == CardInfo::ID_SPECIAL) {
    goldenCardsInHand.push_back(card);
  } else {
    weaponsInHand.push_back(card);
  }
}

std::vector<CardObjectUnit*> Situation::placeableUnits() const {
  std::vector<CardObjectUnit*> units;
  for (CardObjectUnit* unit : unitsInHand) {
    // This draws an unused cell for each unit. Without these draws, battles with the same seed would take
    // another course.
    const bool fitsSomewhere = placeAnywhere(unit).isFound();
    if (fitsSomewhere) units.push_back(unit);
  }
  return units;
}

Placement Situation::placeAnywhere(CardObjectUnit* unit) const {
  if (!unit) return {};
  std::vector<CardCell*> allowedCells;
  for (CardCell* cell : emptyUnitCells) {
    const bool isAllowed = CheckCellAccessibility(*unit, cell) != nullptr;  // some only admit one element
    if (isAllowed) allowedCells.push_back(cell);
  }
  if (allowedCells.empty()) return {};
  return {pickRandom(allowedCells), unit};
}

bool Situation::CellProtectedByMyCards(const CardCell* cell) const {
  const int requiredSum = startHealth;  // harder computers start with more health, and are more careful
  return sumOfFacingCorners(*cell, computersSide) >= requiredSum;
}

std::vector<Neighbour> neighbours(const CardCell& cell, int side) {
  std::vector<Neighbour> found;
  for (int direction = 0; direction < 4; ++direction) {
    CardObjectUnit* unit = unitOn(cell.connections[direction]);
    if (!unit || unit->team != side) continue;
    const int cornerToCell = unit->params[facingCorner(direction)];
    found.push_back({direction, unit, cornerToCell});
  }
  return found;
}

bool hasNeighbours(const CardCell& cell, int side) {
  const bool isComputers = side == computersSide;  // the computer is the player's enemy
  return isComputers ? cell.influencedByEnemy : cell.influencedByPlayer;
}

int sumOfFacingCorners(const CardCell& cell, int side) {
  const bool isComputers = side == computersSide;  // the computer is the player's enemy
  const Corners& corners = isComputers ? cell.influenceEnemy : cell.influencePlayer;
  return corners[0] + corners[1] + corners[2] + corners[3];
}

int emptySides(const CardCell& cell) {
  int count = 0;
  for (const CardCell* neighbour : cell.connections) {
    const bool isEmpty = neighbour && !neighbour->childCard;
    if (isEmpty) ++count;
  }
  return count;
}

Corners cornersAfterPlacing(const CardObjectUnit& unit, const CardCell& cell) {
  const auto friends = neighbours(cell, computersSide);
  int change = static_cast<int>(friends.size());  // each friend adds 1
  for (const CardObjectSpell* spell : cell.debuffCards) {
    const int power = spell->params[0];
    const bool weakensUnit = spell->cardInfo->element != unit.cardInfo->element;
    if (weakensUnit) change -= power;
  }

  Corners corners = unit.params;
  for (int& corner : corners) corner += change;
  return corners;
}

bool isStolen(const CardObjectUnit& unit) {
  const bool hasChangedSides = unit.HasAction(Action::VOODOO) || unit.HasAction(Action::BANISH);
  return hasChangedSides && unit.team == computersSide;
}

bool IsSafeCard(const CardObjectUnit* unit) {
  return !unit || unit->isImmune || unit->HasAction(Action::FROZEN);
}

bool IsDangerousCard(const CardObjectUnit* unit) {
  if (!unit) return false;
  const bool hasBomb = unit->HasAction(Action::SUICIDE);  // the unit that beats it is destroyed, too
  if (hasBomb) return true;

  const std::string& cardID = unit->cardInfo->name;
  const bool hasDangerousSkill = unit->isSkilled && runtime::holds(dangerousCards, cardID);
  if (!hasDangerousSkill) return false;
  if (cardID != "c_green_minotaur") return true;
  const int lowestCorner = std::ranges::min(unit->params);
  return lowestCorner < 0;  // a minotaur only counts while it is weakened
}

}  // namespace battle
