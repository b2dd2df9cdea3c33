#include <algorithm>
#include <limits>
#include <numeric>

#include "battle/ai/strategies.h"
#include "battle/cards/placement.h"

namespace battle {

namespace {

int sum(const Corners& corners) { return std::accumulate(corners.begin(), corners.end(), 0); }

// Immune and frozen units neither attack nor can be attacked.
bool cannotFight(const CardObjectUnit& unit) { return IsSafeCard(&unit); }
// Returns whether the unit has a skill or mark that helps its side when it is hit.
bool isRiskyToHit(const CardObjectUnit& unit) { return IsDangerousCard(&unit); }

// A unit in the hand that can defend a cell, and its best corner there.
struct DefendData {
  CardCell* cell;
  CardObjectUnit* unit;
  int bestCorner;
};

// Finds the units in the hand that can defend one of the cells. All of a unit's corners that face another
// cell have to pass `isStrongEnough`.
template <class IsStrongEnough>
std::vector<DefendData> defendersOf(const Situation& situation, const std::vector<CardCell*>& cells,
                                    IsStrongEnough isStrongEnough) {
  std::vector<DefendData> defenders;
  for (CardCell* cell : cells) {
    for (CardObjectUnit* unit : situation.handUnits) {
      if (!CheckCellAccessibility(*unit, cell)) continue;
      const Corners corners = cornersAfterPlacing(*unit, *cell);
      bool canDefend = true;
      int bestCorner = std::numeric_limits<int>::min();
      for (int direction = 0; direction < 4; ++direction) {
        if (!cell->connections[direction]) continue;
        canDefend = canDefend && isStrongEnough(*cell, direction, corners[direction]);
        bestCorner = std::max(bestCorner, corners[direction]);
      }
      if (canDefend) defenders.push_back({cell, unit, bestCorner});
    }
  }
  return defenders;
}

// Finds defenders for cells without opponents. A unit's corners there must be above 0, except towards cells
// that the computer's other units protect. With `alt`, any corner will do.
std::vector<DefendData> GetDefendData(const Situation& situation, const std::vector<CardCell*>& cells,
                                      bool alt) {
  return defendersOf(situation, cells, [&](const CardCell& cell, int direction, int corner) {
    const CardCell* facedCell = cell.connections[direction];  // from which the player may attack the unit
    return alt || corner > 0 || situation.CellProtectedByMyCards(facedCell);
  });
}

// Finds defenders for cells next to opponents. In each direction, the unit's corner must be at least as high
// as the opposing one. As a simplification, exceptions depend only on the last opponent next to the cell.
std::vector<DefendData> GetDangerousDefendData(const Situation& situation,
                                               const std::vector<CardCell*>& cells) {
  return defendersOf(situation, cells, [](const CardCell& cell, int direction, int corner) {
    const CardObjectUnit& lastOpponent = *neighbours(cell, playersSide).back().unit;
    // The corner with which the opponent in this direction faces the cell, or 0 if there is none
    const int opposingCorner = cell.influencePlayer[direction];
    const bool wouldWin = corner > opposingCorner, wouldTie = corner == opposingCorner;
    const bool canOpponentWinTies = lastOpponent.cardInfo->name == "c_yellow_ogre";  // by its skill
    if (canOpponentWinTies) return wouldWin;
    if (wouldWin) return !isRiskyToHit(lastOpponent);  // hitting a risky one would help the player
    return wouldTie || cannotFight(lastOpponent);      // in a tie, neither unit is beaten
  });
}

// Requirements that are lowered if no unit can defend a safe cell otherwise
struct Concessions {
  int allowableCellsNumber = 0;  // how many more open sides the cell can have
  bool altMethod = false;        // the unit can have corners of 0 or less
};
constexpr Concessions oneMoreOpenSide{.allowableCellsNumber = 1}, anyCorners{.altMethod = true};

// Returns the cells that are next to units of the computer, or all cells if there are none.
std::vector<CardCell*> besideOwnIfPossible(const std::vector<CardCell*>& cells) {
  std::vector<CardCell*> besideOwn = cells;
  std::erase_if(besideOwn, [](const CardCell* cell) { return !hasNeighbours(*cell, computersSide); });
  return besideOwn.empty() ? cells : besideOwn;
}

// Finds units that can defend one of the safe cells, of which there must be at least one. Only considers
// cells with few open sides (towards empty cells), and prefers those next to the computer's units.
std::vector<DefendData> CollectDefendData(const Situation& situation, const Concessions& concessions = {}) {
  std::vector<CardCell*> cells = situation.safeCells;
  std::ranges::stable_sort(cells, {}, &CardCell::connectionsCount);
  const int fewestSides = cells.front()->connectionsCount;  // such as 2 in a corner of the board
  const auto& [additionalOpenSides, acceptsAnyCorner] = concessions;
  const int mostOpenSides = fewestSides + additionalOpenSides;
  std::erase_if(cells, [&](const CardCell* cell) {
    const int openSides = cell->connectionsCount - static_cast<int>(neighbours(*cell, computersSide).size());
    return openSides > mostOpenSides;
  });
  return GetDefendData(situation, besideOwnIfPossible(cells), acceptsAnyCorner);
}

// Chooses the unit with the best corner, but prefers cells with few neighbouring cells and, next to
// opponents, with little support by the computer's units. Each accepted cell sets the limits for the next
// ones, even if its own unit isn't chosen.
Placement leastExposed(const std::vector<DefendData>& defenders) {
  Placement best;
  int connectionsLimit = 4, supportLimit = std::numeric_limits<int>::max(), bestCorner = 0;
  for (const DefendData& defender : defenders) {
    const CardCell& cell = *defender.cell;
    const int support = hasNeighbours(cell, playersSide) ? sumOfFacingCorners(cell, computersSide) : 0;
    const bool isAccepted = cell.connectionsCount <= connectionsLimit && support <= supportLimit;
    if (!isAccepted) continue;
    connectionsLimit = cell.connectionsCount;
    supportLimit = support;
    if (best.isFound() && defender.bestCorner <= bestCorner) continue;
    bestCorner = defender.bestCorner;
    best = {defender.cell, defender.unit};
  }
  return best;
}

// The danger cells with the fewest units of the player around them, if possible beside units of the computer
std::vector<CardCell*> cellsWithFewestOpponents(const Situation& situation) {
  const auto opponents = [](const CardCell* cell) { return neighbours(*cell, playersSide).size(); };
  std::vector<CardCell*> cells = situation.dangerCells;
  std::size_t fewest = 4;
  for (const CardCell* cell : cells) fewest = std::min(fewest, opponents(cell));
  std::erase_if(cells, [&](const CardCell* cell) { return opponents(cell) > fewest; });
  return besideOwnIfPossible(cells);
}

// Returns an empty cell next to the threatened unit, or null. Skips traps: cells where the player could beat
// a new unit, and where all four neighbours have a skill or mark that helps their side when they are hit.
CardCell* cellToAssist(const CardObjectUnit& threatened) {
  const auto hasRiskyUnit = [](const CardCell* cell) {
    const CardObjectUnit* unit = unitOn(cell);
    return unit && isRiskyToHit(*unit) && !cannotFight(*unit);
  };
  CardCell* lastSuitable = nullptr;  // cells that aren't traps are equally good
  for (CardCell* cell : threatened.parentCell->connections) {
    if (!cell || cell->childCard) continue;
    // A corner of 1 is harmless, because the threatened unit adds 1 to the corners of the new one.
    const bool canBeBeaten = sumOfFacingCorners(*cell, playersSide) > 1;
    const bool isTrap = canBeBeaten && std::ranges::all_of(cell->connections, hasRiskyUnit);
    if (!isTrap) lastSuitable = cell;
  }
  return lastSuitable;
}

// Returns a free cell next to the unit of the computer that has the most opponents around it, or null.
CardCell* cellToAssistMostThreatened(const Situation& situation) {
  const auto countOpponents = [](const CardObjectUnit* unit) {
    return neighbours(*unit->parentCell, playersSide).size();
  };
  std::vector<CardObjectUnit*> threatened = situation.computersUnits;
  std::erase_if(threatened, [&](const auto* unit) { return countOpponents(unit) == 0; });
  std::ranges::stable_sort(threatened, std::greater{}, countOpponents);
  for (const CardObjectUnit* unit : threatened) {
    if (CardCell* cell = cellToAssist(*unit)) return cell;
  }
  return nullptr;
}

// A move, and how many of the player's units it beats.
struct Attack {
  std::size_t beaten = 0;
  Placement move;
};

// Returns the first move of the attack that beats the most units. On a tie, the first one is chosen. The
// lists begin with the highest cell id and the newest unit.
template <class FindAttack>
Placement attackThatBeatsMost(const Situation& situation, FindAttack findAttack) {
  Attack best;
  for (CardCell* cell : situation.dangerCells) {
    const auto opponents = neighbours(*cell, playersSide);
    for (CardObjectUnit* unit : situation.handUnits) {
      const bool canBeatMore = opponents.size() > best.beaten;
      if (!canBeatMore || !CheckCellAccessibility(*unit, cell)) continue;
      const Attack attack = findAttack(*cell, *unit, opponents);
      if (attack.beaten > best.beaten) best = attack;
    }
  }
  return best.move;
}

// Only attacks if the unit can beat every opponent, if necessary after spells. Returns the move against the
// first opponent: the spell that the unit needs to beat it, or the unit itself if it needs none. Spells
// against the others are only looked for, not played, because the next phase is decided afresh.
Attack attackAll(const Situation& situation, CardCell& cell, CardObjectUnit& unit,
                 const std::vector<Neighbour>& opponents) {
  const Corners corners = cornersAfterPlacing(unit, cell);
  const bool areSpellsAllowed = situation.game.mode->phase <= 1;  // only units are played after phase 1
  Placement firstMove;
  for (const Neighbour& opponent : opponents) {
    const CardObjectUnit& target = *opponent.unit;
    if (cannotFight(target) || isRiskyToHit(target)) return {};
    Placement move{&cell, &unit};
    const int corner = corners[opponent.direction];
    const bool needsSpell = corner <= opponent.facingCorner;
    if (needsSpell) {
      // The target's skill would remove the spell and return the target to the player's hand.
      const bool canEscapeWithSpell = target.cardInfo->name == "c_yellow_posessed" && target.skill;
      if (!areSpellsAllowed || canEscapeWithSpell) return {};
      move = GetDebuffForAttack(situation, cell, unit.cardInfo->element, corner, opponent);
      if (!move.isFound()) return {};
    }
    if (!firstMove.isFound()) firstMove = move;
  }
  return {opponents.size(), firstMove};
}

}  // namespace

Placement TryToDefend(const Situation& situation) {
  const bool areOpponentsBesideAllCells = situation.safeCells.empty();
  if (areOpponentsBesideAllCells) {
    return leastExposed(GetDangerousDefendData(situation, cellsWithFewestOpponents(situation)));
  }
  // Units that can defend a cell without opponents. If there are none, the requirements are lowered: first
  // for the cell, which can have one more open side, then instead for the unit, which can have weak corners.
  std::vector<DefendData> defenders = CollectDefendData(situation);
  if (defenders.empty()) defenders = CollectDefendData(situation, oneMoreOpenSide);
  if (defenders.empty()) defenders = CollectDefendData(situation, anyCorners);
  return leastExposed(defenders);
}

Placement TryToAssist(const Situation& situation) {
  CardCell* target = cellToAssistMostThreatened(situation);
  if (!target) return {};

  Placement best;
  int highestSum = -1;
  const auto opponents = neighbours(*target, playersSide);
  for (CardObjectUnit* unit : situation.handUnits) {
    const Corners corners = cornersAfterPlacing(*unit, *target);
    const bool isInDanger = std::ranges::any_of(opponents, [&](const Neighbour& opponent) {
      if (cannotFight(*opponent.unit)) return false;
      const bool wouldBeatUnit = opponent.facingCorner > corners[opponent.direction];
      return wouldBeatUnit || isRiskyToHit(*opponent.unit);
    });
    if (isInDanger || sum(corners) <= highestSum || !CheckCellAccessibility(*unit, target)) continue;
    highestSum = sum(corners);
    best = {target, unit};
  }
  return best;
}

Placement TryToAttack(const Situation& situation) {
  return attackThatBeatsMost(situation, [&](CardCell& cell, CardObjectUnit& unit, const auto& opponents) {
    return attackAll(situation, cell, unit, opponents);
  });
}

// Places the unit that beats the most opponents, even if others beat it in exchange.
Placement TryToExchange(const Situation& situation) {
  return attackThatBeatsMost(situation, [](CardCell& cell, CardObjectUnit& unit, const auto& opponents) {
    const Corners corners = cornersAfterPlacing(unit, cell);
    const auto beaten = std::ranges::count_if(opponents, [&](const Neighbour& opponent) {
      if (cannotFight(*opponent.unit)) return true;  // it does as little harm as a beaten one
      const bool wouldBeBeaten = opponent.facingCorner < corners[opponent.direction];
      return wouldBeBeaten && !isRiskyToHit(*opponent.unit);  // a hit on a risky one would help the player
    });
    return Attack{.beaten = static_cast<std::size_t>(beaten), .move = {&cell, &unit}};
  });
}

Placement DiscardWeakest(const Situation& situation) {
  const auto units = situation.placeableUnits();
  const auto weakest = std::ranges::min_element(units, {}, [](auto* unit) { return unit->GetPower(); });
  return weakest == units.end() ? Placement{} : situation.placeAnywhere(*weakest);
}

Placement PlaceAnyUnit(const Situation& situation) {
  return situation.placeAnywhere(situation.pickRandom(situation.handUnits));
}

}  // namespace battle
