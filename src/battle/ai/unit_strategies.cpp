#include <algorithm>
#include <functional>
#include <limits>

#include "battle/ai/strategies.h"
#include "battle/cards/placement.h"

namespace battle {

namespace {

int sum(const Corners& corners) { return corners[0] + corners[1] + corners[2] + corners[3]; }

// Immune and frozen units neither attack nor can be attacked.
bool cannotFight(const CardObjectUnit& unit) { return IsSafeCard(&unit); }
// Returns whether the unit has a skill or mark that helps its side when it is hit.
bool isRiskyToHit(const CardObjectUnit& unit) { return IsDangerousCard(&unit); }

// Defence

// A unit in the hand that can defend a cell, and its best corner there.
struct DefendData {
  CardCell* cell;
  CardObjectUnit* unit;
  int bestCorner;
};

// Returns whether a unit can defend the cell if it has these corners there.
using CanDefend = bool(const Situation& situation, const CardCell& cell, const Corners& corners);

// Finds the units in the hand that can defend one of these cells. CollectDefendData and
// GetDangerousDefendData choose the cells, without and with opponents beside them.
std::vector<DefendData> GetDefendData(const Situation& situation, const std::vector<CardCell*>& cells,
                                      CanDefend* canDefend) {
  std::vector<DefendData> defenders;
  for (CardCell* cell : cells) {
    for (CardObjectUnit* unit : situation.unitsInHand) {
      if (!CheckCellAccessibility(*unit, cell)) continue;  // the unit can't be placed here
      const Corners corners = cornersAfterPlacing(*unit, *cell);
      if (!canDefend(situation, *cell, corners)) continue;

      int bestCorner = std::numeric_limits<int>::min();
      for (int direction = 0; direction < 4; ++direction) {
        const bool facesCell = cell->connections[direction] != nullptr;  // false at the edge of the board
        if (facesCell) bestCorner = std::max(bestCorner, corners[direction]);
      }
      defenders.push_back({cell, unit, bestCorner});
    }
  }
  return defenders;
}

// Whether a unit with these corners can defend a cell without opponents. The corners must be above 0, except
// towards cells that the computer's other units protect.
bool hasNoWeakCorner(const Situation& situation, const CardCell& cell, const Corners& corners) {
  for (int direction = 0; direction < 4; ++direction) {
    const CardCell* facedCell = cell.connections[direction];  // from which the player may attack the unit
    if (!facedCell || corners[direction] > 0) continue;
    if (!situation.CellProtectedByMyCards(facedCell)) return false;
  }
  return true;
}

bool canHaveAnyCorners(const Situation&, const CardCell&, const Corners&) { return true; }

// Returns whether a corner is strong enough against the opposing corner of this opponent.
bool isStrongEnough(int corner, int opposingCorner, const CardObjectUnit& opponent) {
  const bool wouldWin = corner > opposingCorner;
  const bool wouldTie = corner == opposingCorner;
  const bool canOpponentWinTies = opponent.cardInfo->name == "c_yellow_ogre";  // by its skill
  if (canOpponentWinTies) return wouldWin;
  if (wouldWin) return !isRiskyToHit(opponent);  // hitting a risky one would help the player
  return wouldTie || cannotFight(opponent);      // in a tie, neither unit is beaten
}

// Whether a unit with these corners can defend a cell next to opponents. In each direction, its corner must
// be strong enough against the opposing one.
bool canHoldAgainstOpponents(const Situation&, const CardCell& cell, const Corners& corners) {
  // As a simplification, the skill and the marks of this opponent are considered for all directions.
  const CardObjectUnit& lastOpponent = *neighbours(cell, playersSide).back().unit;
  for (int direction = 0; direction < 4; ++direction) {
    const bool facesCell = cell.connections[direction] != nullptr;
    if (!facesCell) continue;
    const int opposingCorner = cell.influencePlayer[direction];  // 0 if there is no opponent
    if (!isStrongEnough(corners[direction], opposingCorner, lastOpponent)) return false;
  }
  return true;
}

// Returns the cells that are next to units of the computer, or all cells if there are none.
std::vector<CardCell*> besideOwnIfPossible(const std::vector<CardCell*>& cells) {
  std::vector<CardCell*> besideOwn;
  for (CardCell* cell : cells) {
    if (hasNeighbours(*cell, computersSide)) besideOwn.push_back(cell);
  }
  return besideOwn.empty() ? cells : besideOwn;
}

// How much less is required of cells and units if no unit can defend a cell otherwise
struct Concessions {
  int allowableCellsNumber = 0;  // how many more open sides the cell can have
  bool altMethod = false;        // the unit can have weak corners
};

// Finds units that can defend a cell without opponents. There must be at least one such cell. Only considers
// cells with few open sides (towards empty cells), and prefers those next to the computer's units.
std::vector<DefendData> CollectDefendData(const Situation& situation, const Concessions& concessions) {
  // Sorts the cells by their number of neighbouring cells. Those at the edge of the board have fewer.
  std::vector<CardCell*> cells = situation.emptyCellsAwayFromOpponents;
  std::ranges::stable_sort(cells, {}, &CardCell::connectionsCount);
  const int fewestNeighbours = cells.front()->connectionsCount;  // such as 2 in a corner of the board
  const int mostOpenSides = fewestNeighbours + concessions.allowableCellsNumber;

  std::vector<CardCell*> shelteredCells;
  for (CardCell* cell : cells) {
    const int friends = static_cast<int>(neighbours(*cell, computersSide).size());
    const int openSides = cell->connectionsCount - friends;  // no opponents are next to these cells
    if (openSides <= mostOpenSides) shelteredCells.push_back(cell);
  }
  const bool alt = concessions.altMethod;
  CanDefend* canDefend = alt ? canHaveAnyCorners : hasNoWeakCorner;
  return GetDefendData(situation, besideOwnIfPossible(shelteredCells), canDefend);
}

// Returns the empty cells that have the fewest units of the player around them, but at least one. If
// possible, returns only those beside units of the computer.
std::vector<CardCell*> cellsWithFewestOpponents(const Situation& situation) {
  std::vector<CardCell*> cells;
  std::size_t fewestOpponents = 4;
  for (CardCell* cell : situation.emptyCellsBesideOpponents) {
    const std::size_t opponents = neighbours(*cell, playersSide).size();
    if (opponents > fewestOpponents) continue;
    if (opponents < fewestOpponents) cells.clear();  // they have more opponents
    fewestOpponents = opponents;
    cells.push_back(cell);
  }
  return besideOwnIfPossible(cells);
}

// Finds units that can defend a cell next to opponents.
std::vector<DefendData> GetDangerousDefendData(const Situation& situation) {
  return GetDefendData(situation, cellsWithFewestOpponents(situation), canHoldAgainstOpponents);
}

// Keeps the units in the least exposed cells. Each cell is compared with the last one that was kept: it can't
// have more neighbouring cells or, next to opponents, more support by the computer's units. So earlier cells
// have priority.
std::vector<DefendData> keepLeastExposed(const std::vector<DefendData>& defenders) {
  std::vector<DefendData> kept;
  int connectionsLimit = 4;
  int supportLimit = std::numeric_limits<int>::max();
  for (const DefendData& defender : defenders) {
    const CardCell& cell = *defender.cell;
    const bool isBesideOpponents = hasNeighbours(cell, playersSide);
    const int support = isBesideOpponents ? sumOfFacingCorners(cell, computersSide) : 0;
    if (cell.connectionsCount > connectionsLimit || support > supportLimit) continue;
    connectionsLimit = cell.connectionsCount;
    supportLimit = support;
    kept.push_back(defender);
  }
  return kept;
}

// Chooses the unit with the best corner among those in the least exposed cells.
Placement bestDefence(const std::vector<DefendData>& defenders) {
  const std::vector<DefendData> candidates = keepLeastExposed(defenders);
  if (candidates.empty()) return {};
  const DefendData& best = *std::ranges::max_element(candidates, {}, &DefendData::bestCorner);
  return {best.cell, best.unit};
}

// Assistance

// Returns whether the cell has a unit that helps its side when it is hit.
bool hasRiskyUnit(const CardCell* cell) {
  const CardObjectUnit* unit = unitOn(cell);
  return unit && isRiskyToHit(*unit) && !cannotFight(*unit);  // units that can't fight can't be hit either
}

// Returns an empty cell next to the threatened unit, or null. Skips traps: cells where the player could beat
// a new unit, and where all four neighbours have a skill or mark that helps their side when they are hit.
CardCell* cellToAssist(const CardObjectUnit& threatened) {
  CardCell* lastSuitable = nullptr;  // cells that aren't traps are equally good
  for (CardCell* cell : threatened.parentCell->connections) {
    const bool isEmptyCell = cell && !cell->childCard;
    if (!isEmptyCell) continue;
    // A corner of 1 is harmless, because the threatened unit adds 1 to the corners of the new one.
    const bool canBeBeaten = sumOfFacingCorners(*cell, playersSide) > 1;
    const bool isTrap = canBeBeaten && std::ranges::all_of(cell->connections, hasRiskyUnit);
    if (!isTrap) lastSuitable = cell;
  }
  return lastSuitable;
}

std::size_t countOpponents(const CardObjectUnit* unit) {
  return neighbours(*unit->parentCell, playersSide).size();
}

// Returns a free cell next to the unit of the computer that has the most opponents around it, or null.
CardCell* cellToAssistMostThreatened(const Situation& situation) {
  std::vector<CardObjectUnit*> threatenedUnits;
  for (CardObjectUnit* unit : situation.computersUnits) {
    if (countOpponents(unit) > 0) threatenedUnits.push_back(unit);
  }
  std::ranges::stable_sort(threatenedUnits, std::greater{}, countOpponents);  // the most threatened one first
  for (const CardObjectUnit* unit : threatenedUnits) {
    CardCell* cell = cellToAssist(*unit);
    if (cell) return cell;
  }
  return nullptr;
}

// Returns whether a unit with these corners could be beaten by one of the opponents, or would help the player
// by hitting one of them.
bool isInDanger(const Corners& corners, const std::vector<Neighbour>& opponents) {
  for (const Neighbour& opponent : opponents) {
    if (cannotFight(*opponent.unit)) continue;
    const bool isStronger = opponent.facingCorner > corners[opponent.direction];
    if (isStronger || isRiskyToHit(*opponent.unit)) return true;
  }
  return false;
}

// Attacks

// A move, and how many of the player's units it beats.
struct Attack {
  std::size_t beaten = 0;
  Placement move;
};

// Returns the attack with this unit in this cell, next to these opponents.
using FindAttack = Attack(const Situation& situation, CardCell& cell, CardObjectUnit& unit,
                          const std::vector<Neighbour>& opponents);

// Returns the first move of the attack that beats the most units. On a tie, the first one is chosen. The
// lists begin with the highest cell id and the newest unit.
Placement attackThatBeatsMost(const Situation& situation, FindAttack* findAttack) {
  Attack best;
  for (CardCell* cell : situation.emptyCellsBesideOpponents) {
    const std::vector<Neighbour> opponents = neighbours(*cell, playersSide);
    for (CardObjectUnit* unit : situation.unitsInHand) {
      const bool canBeatMore = opponents.size() > best.beaten;
      if (!canBeatMore || !CheckCellAccessibility(*unit, cell)) continue;
      const Attack attack = findAttack(situation, *cell, *unit, opponents);
      if (attack.beaten > best.beaten) best = attack;
    }
  }
  return best.move;
}

// Returns the spell that lets the unit beat the opponent with this corner. The move is empty if there is
// none.
Placement spellForAttack(const Situation& situation, const CardCell& cell, const CardObjectUnit& unit,
                         int corner, const Neighbour& opponent) {
  const bool areSpellsAllowed = situation.game.mode->phase <= 1;  // only units are played after phase 1
  if (!areSpellsAllowed) return {};
  // The target's skill would remove the spell and return the target to the player's hand.
  const CardObjectUnit& target = *opponent.unit;
  const bool canEscapeWithSpell = target.cardInfo->name == "c_yellow_posessed" && target.skill;
  if (canEscapeWithSpell) return {};
  return GetDebuffForAttack(situation, cell, unit.cardInfo->element, corner, opponent);
}

// Only attacks if the unit can beat every opponent, if necessary after spells. Returns the move against the
// first opponent: the spell that the unit needs to beat it, or the unit itself if it needs none. Spells
// against the others are only looked for, not played, because the next phase is decided afresh.
Attack attackAll(const Situation& situation, CardCell& cell, CardObjectUnit& unit,
                 const std::vector<Neighbour>& opponents) {
  const Attack noAttack;
  const Corners corners = cornersAfterPlacing(unit, cell);
  Placement firstMove;
  for (const Neighbour& opponent : opponents) {
    if (cannotFight(*opponent.unit) || isRiskyToHit(*opponent.unit)) return noAttack;

    Placement move{&cell, &unit};
    const int corner = corners[opponent.direction];
    const bool needsSpell = corner <= opponent.facingCorner;
    if (needsSpell) move = spellForAttack(situation, cell, unit, corner, opponent);
    if (!move.isFound()) return noAttack;
    if (!firstMove.isFound()) firstMove = move;
  }
  return {.beaten = opponents.size(), .move = firstMove};
}

// Attacks even if the unit only beats some of the opponents, and others beat it in exchange.
Attack attackSome(const Situation&, CardCell& cell, CardObjectUnit& unit,
                  const std::vector<Neighbour>& opponents) {
  const Corners corners = cornersAfterPlacing(unit, cell);
  Attack attack;
  attack.move = {&cell, &unit};
  for (const Neighbour& opponent : opponents) {
    const bool isHarmless = cannotFight(*opponent.unit);  // counts as beaten
    const bool isWeaker = opponent.facingCorner < corners[opponent.direction];
    const bool isWorthHitting = !isRiskyToHit(*opponent.unit);  // a hit on a risky one would help the player
    if (isHarmless || (isWeaker && isWorthHitting)) ++attack.beaten;
  }
  return attack;
}

}  // namespace

Placement TryToDefend(const Situation& situation) {
  const bool areOpponentsBesideAllCells = situation.emptyCellsAwayFromOpponents.empty();
  if (areOpponentsBesideAllCells) {
    return bestDefence(GetDangerousDefendData(situation));
  }
  // Units that can defend a cell without opponents. If there are none, the requirements are lowered: first
  // for the cell, which can have one more open side, then instead for the unit, which can have weak corners.
  std::vector<DefendData> defenders = CollectDefendData(situation, /*concessions=*/{});
  if (defenders.empty()) defenders = CollectDefendData(situation, {.allowableCellsNumber = 1});
  if (defenders.empty()) defenders = CollectDefendData(situation, {.altMethod = true});
  return bestDefence(defenders);
}

Placement TryToAssist(const Situation& situation) {
  CardCell* target = cellToAssistMostThreatened(situation);
  if (!target) return {};

  // Chooses the strongest unit that wouldn't be in danger there.
  Placement best;
  int highestSum = -1;
  const std::vector<Neighbour> opponents = neighbours(*target, playersSide);
  for (CardObjectUnit* unit : situation.unitsInHand) {
    if (!CheckCellAccessibility(*unit, target)) continue;  // the unit can't be placed there
    const Corners corners = cornersAfterPlacing(*unit, *target);
    const int sumOfCorners = sum(corners);
    if (sumOfCorners <= highestSum || isInDanger(corners, opponents)) continue;
    highestSum = sumOfCorners;
    best = {target, unit};
  }
  return best;
}

Placement TryToAttack(const Situation& situation) { return attackThatBeatsMost(situation, attackAll); }

Placement TryToExchange(const Situation& situation) { return attackThatBeatsMost(situation, attackSome); }

Placement DiscardWeakest(const Situation& situation) {
  CardObjectUnit* weakest = nullptr;
  for (CardObjectUnit* unit : situation.placeableUnits()) {
    if (!weakest || unit->GetPower() < weakest->GetPower()) weakest = unit;
  }
  return situation.placeAnywhere(weakest);
}

Placement PlaceAnyUnit(const Situation& situation) {
  CardObjectUnit* unit = situation.pickRandom(situation.unitsInHand);
  return situation.placeAnywhere(unit);
}

}  // namespace battle
