#include <algorithm>
#include <limits>
#include <numeric>

#include "battle/ai/strategies.h"
#include "battle/cards/placement.h"

namespace battle {

namespace {

int sum(const Corners& corners) { return std::accumulate(corners.begin(), corners.end(), 0); }

// Such a unit takes no part in fights.
bool isImmuneOrFrozen(const CardObjectUnit& unit) { return IsSafeCard(&unit); }
// Returns whether the unit has a skill or mark that acts when it is hit.
bool reactsToHits(const CardObjectUnit& unit) { return IsDangerousCard(&unit); }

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
      const Corners corners = projectedCorners(*unit, *cell);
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

// Finds defenders for cells without opponents. A corner must be above 0, unless `alt` permits any corner or
// the computer's units protect the cell that it faces.
std::vector<DefendData> GetDefendData(const Situation& situation, const std::vector<CardCell*>& cells,
                                      bool alt) {
  return defendersOf(situation, cells, [&](const CardCell& cell, int direction, int corner) {
    return alt || corner > 0 || situation.CellProtectedByMyCards(cell.connections[direction]);
  });
}

// Finds defenders for cells next to opponents. If a cell has several opponents, only the last one decides
// which corners are strong enough.
std::vector<DefendData> GetDangerousDefendData(const Situation& situation,
                                               const std::vector<CardCell*>& cells) {
  return defendersOf(situation, cells, [](const CardCell& cell, int direction, int corner) {
    const CardObjectUnit& lastOpponent = *neighbours(cell, playersSide).back().unit;
    const int opposingCorner = cell.influencePlayer[direction];
    const bool wins = corner > opposingCorner, ties = corner == opposingCorner;
    const bool isOgre = lastOpponent.cardInfo->name == "c_yellow_ogre";
    if (isOgre) return wins;  // a tie isn't enough
    if (ties) return true;
    return wins ? !reactsToHits(lastOpponent) : isImmuneOrFrozen(lastOpponent);
  });
}

// Lower requirements, for when no unit can defend a cell without them
struct Concessions {
  int allowableCellsNumber = 0;  // this many more open sides
  bool altMethod = false;        // corners of 0 or less
};

// Finds units that can defend one of the safe cells. Prefers the corners and edges of the board, and cells
// next to the computer's units.
std::vector<DefendData> CollectDefendData(const Situation& situation, const Concessions& accepted) {
  std::vector<CardCell*> cells = situation.safeCells;
  std::ranges::stable_sort(cells, {}, &CardCell::connectionsCount);
  const int mostFreeSides = cells.front()->connectionsCount + accepted.allowableCellsNumber;
  std::vector<CardCell*> besideOwn, alone;
  for (CardCell* cell : cells) {
    const int freeSides = cell->connectionsCount - static_cast<int>(neighbours(*cell, ownSide).size());
    if (freeSides > mostFreeSides) continue;
    const bool isBesideOwn = cell->influencedByEnemy;  // the computer is the player's enemy
    (isBesideOwn ? besideOwn : alone).push_back(cell);
  }
  const bool acceptsAnyCorner = accepted.altMethod;
  return GetDefendData(situation, besideOwn.empty() ? alone : besideOwn, acceptsAnyCorner);
}

// Chooses the move that exposes its unit least. Prefers cells with few neighbouring cells, then the unit with
// the best corner. Next to the player's units, it also prefers the cells that the computer's units support
// least.
Placement leastExposed(const std::vector<DefendData>& defenders) {
  Placement best;
  int mostConnections = 4, mostSupport = std::numeric_limits<int>::max(), bestCorner = 0;
  for (const DefendData& defender : defenders) {
    const CardCell& cell = *defender.cell;
    const int support = cell.influencedByPlayer ? sum(cell.influenceEnemy) : 0;
    if (cell.connectionsCount > mostConnections || support > mostSupport) continue;
    // Later cells mustn't exceed these values, even if this one isn't chosen.
    mostConnections = cell.connectionsCount;
    mostSupport = support;
    if (best.isFound() && defender.bestCorner <= bestCorner) continue;
    bestCorner = defender.bestCorner;
    best = {defender.cell, defender.unit};
  }
  return best;
}

// The danger cells with the fewest units of the player around them, if possible beside units of the computer
std::vector<CardCell*> leastDangerous(const Situation& situation) {
  const auto opponents = [](const CardCell* cell) { return neighbours(*cell, playersSide).size(); };
  std::size_t fewest = 4;
  for (const CardCell* cell : situation.dangerCells) fewest = std::min(fewest, opponents(cell));
  std::vector<CardCell*> besideOwn, alone;
  for (CardCell* cell : situation.dangerCells) {
    if (opponents(cell) == fewest) (cell->influencedByEnemy ? besideOwn : alone).push_back(cell);
  }
  return besideOwn.empty() ? alone : besideOwn;
}

// The last empty cell next to the threatened unit that is suitable, or null. A cell is unsuitable if
// opponents threaten it and each of its neighbours reacts to hits.
CardCell* cellToAssist(const CardObjectUnit& threatened) {
  CardCell* target = nullptr;
  for (CardCell* cell : threatened.parentCell->connections) {
    if (!cell || cell->childCard) continue;
    const bool isSurrounded = std::ranges::all_of(cell->connections, [](const CardCell* neighbour) {
      const CardObjectUnit* unit = unitOn(neighbour);
      return unit && reactsToHits(*unit) && !isImmuneOrFrozen(*unit);
    });
    const bool isThreatened = cell->influencedByPlayer && sum(cell->influencePlayer) > 1;  // 1 is harmless
    const bool isUnsuitable = isThreatened && isSurrounded;
    if (!isUnsuitable) target = cell;
  }
  return target;
}

// Returns a free cell next to the unit of the computer that has the most opponents around it, or null.
CardCell* cellToAssistMostThreatened(const Situation& situation) {
  const auto countOpponents = [](const CardObjectUnit* unit) {
    return neighbours(*unit->parentCell, playersSide).size();
  };
  std::vector<CardObjectUnit*> threatened = situation.ownUnits;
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

// Only attacks if the unit can beat every opponent, if necessary after spells. Returns the first card to
// play: the spell that the unit needs to beat the first opponent, or the unit itself if it needs none.
Attack attackAll(const Situation& situation, CardCell& cell, CardObjectUnit& unit,
                 const std::vector<Neighbour>& opponents) {
  const Corners corners = projectedCorners(unit, cell);
  Placement firstMove;
  for (const Neighbour& opponent : opponents) {
    const CardObjectUnit& target = *opponent.unit;
    if (isImmuneOrFrozen(target) || reactsToHits(target)) return {};
    Placement move{&cell, &unit};
    const int corner = corners[opponent.direction];
    const bool needsSpell = corner <= opponent.facingCorner;
    if (needsSpell) {
      // The skill of this unit removes a spell and returns the unit to the hand.
      const bool canEscapeWithSpell = target.cardInfo->name == "c_yellow_posessed" && target.skill;
      const bool isSpellAllowed = situation.game.mode->phase <= 1;  // later phases are only for units
      if (!isSpellAllowed || canEscapeWithSpell) return {};
      move = GetDebuffForAttack(situation, cell, unit.cardInfo->element, corner, opponent);
      if (!move.isFound()) return {};
    }
    if (!firstMove.isFound()) firstMove = move;  // the rest is decided in later phases
  }
  return {opponents.size(), firstMove};
}

}  // namespace

Placement TryToDefend(const Situation& situation) {
  if (situation.safeCells.empty()) {
    return leastExposed(GetDangerousDefendData(situation, leastDangerous(situation)));
  }
  std::vector<DefendData> defenders = CollectDefendData(situation, {});
  if (defenders.empty()) defenders = CollectDefendData(situation, {.allowableCellsNumber = 1});
  if (defenders.empty()) defenders = CollectDefendData(situation, {.altMethod = true});  // any corners
  return leastExposed(defenders);
}

Placement TryToAssist(const Situation& situation) {
  CardCell* target = cellToAssistMostThreatened(situation);
  if (!target) return {};

  Placement best;
  int highestSum = -1;
  const auto opponents = neighbours(*target, playersSide);
  for (CardObjectUnit* unit : situation.handUnits) {
    const Corners corners = projectedCorners(*unit, *target);
    const bool isThreatened = std::ranges::any_of(opponents, [&](const Neighbour& opponent) {
      const bool isStronger = opponent.facingCorner > corners[opponent.direction];
      return !isImmuneOrFrozen(*opponent.unit) && (isStronger || reactsToHits(*opponent.unit));
    });
    if (isThreatened || sum(corners) <= highestSum || !CheckCellAccessibility(*unit, target)) continue;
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

// The unit may be beaten in exchange for the opponents that it beats.
Placement TryToExchange(const Situation& situation) {
  return attackThatBeatsMost(situation, [](CardCell& cell, CardObjectUnit& unit, const auto& opponents) {
    const Corners corners = projectedCorners(unit, cell);
    const auto beaten = std::ranges::count_if(opponents, [&](const Neighbour& opponent) {
      const bool isWeaker = opponent.facingCorner < corners[opponent.direction];
      // Immune and frozen opponents count as beaten, too.
      return isImmuneOrFrozen(*opponent.unit) || (isWeaker && !reactsToHits(*opponent.unit));
    });
    return Attack{static_cast<std::size_t>(beaten), {&cell, &unit}};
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
