#include "battle/ai/situation.h"

#include <algorithm>
#include <array>
#include <numeric>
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
  game.mode->UpdateCells();
  // Many strategies choose the first of equal moves: the highest cell id, then the newest card.
  for (CardCell* cell : std::views::reverse(game.scene.cells)) addCell(cell);
  for (CardObject* card : std::views::reverse(game.gui.enemyHub->list)) addCardOfHand(card);
}

void Situation::addCell(CardCell* cell) {
  if (CardObjectUnit* unit = unitOn(cell)) {
    (unit->team == computersSide ? computersUnits : playersUnits).push_back(unit);
  } else if (cell->childCard) {
    return;  // a spell
  } else if (!cell->isForUnits()) {
    emptySpellsCells.push_back(cell);
  } else {
    emptyUnitsCells.push_back(cell);
    (hasNeighbours(*cell, playersSide) ? dangerCells : safeCells).push_back(cell);
  }
}

void Situation::addCardOfHand(CardObject* card) {
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    handUnits.push_back(unit);
  } else if (card->cardInfo->id == CardInfo::ID_DEBUFF) {
    handDebuffs.push_back(card);
  } else if (card->cardInfo->id == CardInfo::ID_SPECIAL) {
    handSpecials.push_back(card);
  } else {
    handWeapons.push_back(card);
  }
}

std::vector<CardObjectUnit*> Situation::placeableUnits() const {
  std::vector<CardObjectUnit*> units = handUnits;
  std::erase_if(units, [&](CardObjectUnit* unit) { return !placeAnywhere(unit).isFound(); });
  return units;
}

Placement Situation::placeAnywhere(CardObjectUnit* unit) const {
  if (!unit) return {};
  std::vector<CardCell*> allowedCells = emptyUnitsCells;
  std::erase_if(allowedCells, [&](CardCell* cell) { return !CheckCellAccessibility(*unit, cell); });
  return allowedCells.empty() ? Placement{} : Placement{pickRandom(allowedCells), unit};
}

bool Situation::CellProtectedByMyCards(const CardCell* cell) const {
  const int requiredSum = startHealth;  // harder computers start with more health, and are more careful
  return sumOfFacingCorners(*cell, computersSide) >= requiredSum;
}

std::vector<Neighbour> neighbours(const CardCell& cell, int side) {
  std::vector<Neighbour> found;
  for (int direction = 0; direction < 4; ++direction) {
    CardObjectUnit* unit = unitOn(cell.connections[direction]);
    if (unit && unit->team == side) found.push_back({direction, unit, unit->params[facingCorner(direction)]});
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
  return std::accumulate(corners.begin(), corners.end(), 0);
}

int emptySides(const CardCell& cell) {
  return static_cast<int>(std::count_if(cell.connections.begin(), cell.connections.end(),
                                        [](const CardCell* next) { return next && !next->childCard; }));
}

Corners cornersAfterPlacing(const CardObjectUnit& unit, const CardCell& cell) {
  int change = static_cast<int>(neighbours(cell, computersSide).size());
  for (const CardObjectSpell* spell : cell.debuffCards) {
    if (spell->cardInfo->element != unit.cardInfo->element) change -= spell->params[0];
  }
  Corners corners = unit.params;
  for (int& corner : corners) corner += change;
  return corners;
}

bool IsSafeCard(const CardObjectUnit* unit) {
  return !unit || unit->isImmune || unit->HasAction(Action::FROZEN);
}

bool IsDangerousCard(const CardObjectUnit* unit) {
  if (!unit) return false;
  if (unit->HasAction(Action::SUICIDE)) return true;
  const std::string& cardID = unit->cardInfo->name;
  if (!unit->isSkilled || !runtime::holds(dangerousCards, cardID)) return false;
  const bool isMinotaur = cardID == "c_green_minotaur";
  return !isMinotaur || std::ranges::min(unit->params) < 0;  // a minotaur only counts while it is weakened
}

}  // namespace battle
