#include <algorithm>
#include <limits>
#include <numeric>

#include "battle/ai/strategies.h"
#include "battle/cards/placement.h"

namespace battle {

namespace {

int sum(const Corners& corners) { return std::accumulate(corners.begin(), corners.end(), 0); }

// A unit in the hand that can defend a cell, and its best corner there.
struct DefendData {
  CardCell* cell;
  CardObjectUnit* unit;
  int corner;
};

// Finds the units in the hand that can defend one of the cells. `holds` decides whether a corner that faces
// another cell is strong enough; this must be true for all such corners.
template <class Holds>
std::vector<DefendData> holdersOf(const Situation& situation, const std::vector<CardCell*>& cells,
                                  Holds holds) {
  std::vector<DefendData> found;
  for (CardCell* cell : cells) {
    for (CardObjectUnit* unit : situation.handUnits) {
      if (!CheckCellAccessibility(*unit, cell)) continue;
      const Corners corners = projectedCorners(*unit, *cell);
      bool holdsAll = true;
      int best = std::numeric_limits<int>::min();
      for (int direction = 0; direction < 4; ++direction) {
        if (!cell->connections[direction]) continue;
        holdsAll = holdsAll && holds(*cell, direction, corners[direction]);
        best = std::max(best, corners[direction]);
      }
      if (holdsAll) found.push_back({cell, unit, best});
    }
  }
  return found;
}

std::vector<DefendData> GetDefendData(const Situation& situation, const std::vector<CardCell*>& cells,
                                      bool alt) {
  return holdersOf(situation, cells, [&](const CardCell& cell, int direction, int corner) {
    return alt || corner > 0 || situation.CellProtectedByMyCards(cell.connections[direction]);
  });
}

std::vector<DefendData> GetDangerousDefendData(const Situation& situation,
                                               const std::vector<CardCell*>& cells) {
  return holdersOf(situation, cells, [](const CardCell& cell, int direction, int corner) {
    const CardObjectUnit* opponent = neighbours(cell, playersSide).back().unit;
    const int facing = cell.influencePlayer[direction];
    if (opponent->cardInfo->name == "c_yellow_ogre") return corner > facing;
    return corner == facing || (corner > facing ? !IsDangerousCard(opponent) : IsSafeCard(opponent));
  });
}

// Finds units that can defend one of the safe cells. Prefers the corners and edges of the board, and cells
// next to the computer's units. `allowableCellsNumber` permits that many more open sides, `altMethod` permits
// corners of 0 or less.
std::vector<DefendData> CollectDefendData(const Situation& situation, int allowableCellsNumber,
                                          bool altMethod) {
  std::vector<CardCell*> cells = situation.safeCells;
  std::ranges::stable_sort(cells, {}, &CardCell::connectionsCount);
  std::vector<CardCell*> besideOwn, alone;
  for (CardCell* cell : cells) {
    const int freeSides = cell->connectionsCount - static_cast<int>(neighbours(*cell, ownSide).size());
    if (freeSides > cells.front()->connectionsCount + allowableCellsNumber) continue;
    (cell->influencedByEnemy ? besideOwn : alone).push_back(cell);
  }
  return GetDefendData(situation, besideOwn.empty() ? alone : besideOwn, altMethod);
}

// Chooses the move that exposes its unit least. Prefers cells with few neighbouring cells, then the unit with
// the best corner. Next to the player's units, it also prefers the cells that the computer's units support
// least.
Placement leastExposed(const std::vector<DefendData>& data) {
  Placement best;
  int connections = 4, support = std::numeric_limits<int>::max(), corner = 0;
  for (const DefendData& entry : data) {
    const CardCell& cell = *entry.cell;
    const int supportHere = cell.influencedByPlayer ? sum(cell.influenceEnemy) : 0;
    if (cell.connectionsCount > connections || supportHere > support) continue;
    connections = cell.connectionsCount;
    support = supportHere;
    if (best.enemyCard && entry.corner <= corner) continue;
    corner = entry.corner;
    best = {entry.cell, entry.unit};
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

// An empty cell next to the threatened unit that isn't itself surrounded by dangerous units
CardCell* cellToAssist(const CardObjectUnit& threatened) {
  CardCell* target = nullptr;
  for (CardCell* cell : threatened.parentCell->connections) {
    if (!cell || cell->childCard) continue;
    const bool hasRelief = std::ranges::any_of(cell->connections, [](const CardCell* next) {
      return !IsDangerousCard(unitOn(next)) || IsSafeCard(unitOn(next));
    });
    if (!cell->influencedByPlayer || sum(cell->influencePlayer) <= 1 || hasRelief) target = cell;
  }
  return target;
}

// A move, and how many of the player's units it beats.
struct Attack {
  std::size_t beaten = 0;
  Placement move;
};

// The attack that beats the most units. On a tie, prefers the cell with the highest id, then the newest unit.
template <class FindAttack>
Placement strongestAttack(const Situation& situation, FindAttack find) {
  Attack best;
  for (CardCell* cell : situation.dangerCells) {
    const auto opponents = neighbours(*cell, playersSide);
    for (CardObjectUnit* unit : situation.handUnits) {
      if (opponents.size() <= best.beaten || !CheckCellAccessibility(*unit, cell)) continue;
      const Attack attack = find(*cell, *unit, opponents);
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
  Placement first;
  for (const Neighbour& opponent : opponents) {
    const CardObjectUnit& target = *opponent.unit;
    if (IsSafeCard(&target) || IsDangerousCard(&target)) return {};
    Placement hit{&cell, &unit};
    if (const int corner = corners[opponent.direction]; corner <= opponent.corner) {
      const bool removesSpell = target.cardInfo->name == "c_yellow_posessed" && target.skill;
      if (situation.game.mode->phase > 1 || removesSpell) return {};
      hit = GetDebuffForAttack(situation, cell, unit.cardInfo->element, corner, opponent);
      if (!hit.enemyCard) return {};
    }
    if (!first.enemyCard) first = hit;
  }
  return {opponents.size(), first};
}

}  // namespace

Placement TryToDefend(const Situation& situation) {
  if (situation.safeCells.empty())
    return leastExposed(GetDangerousDefendData(situation, leastDangerous(situation)));
  std::vector<DefendData> data = CollectDefendData(situation, 0, false);
  if (data.empty()) data = CollectDefendData(situation, 1, false);
  if (data.empty()) data = CollectDefendData(situation, 0, true);
  return leastExposed(data);
}

Placement TryToAssist(const Situation& situation) {
  const auto threats = [](const CardObjectUnit* unit) {
    return neighbours(*unit->parentCell, playersSide).size();
  };
  std::vector<CardObjectUnit*> threatened = situation.ownUnits;
  std::erase_if(threatened, [&](const auto* unit) { return threats(unit) == 0; });
  std::ranges::stable_sort(threatened, std::greater{}, threats);
  CardCell* target = nullptr;
  for (std::size_t i = 0; i < threatened.size() && !target; ++i) target = cellToAssist(*threatened[i]);
  if (!target) return {};

  Placement best;
  int power = -1;
  const auto opponents = neighbours(*target, playersSide);
  for (CardObjectUnit* unit : situation.handUnits) {
    const Corners corners = projectedCorners(*unit, *target);
    const bool isThreatened = std::ranges::any_of(opponents, [&](const Neighbour& opponent) {
      return !IsSafeCard(opponent.unit) &&
             (IsDangerousCard(opponent.unit) || opponent.corner > corners[opponent.direction]);
    });
    if (isThreatened || sum(corners) <= power || !CheckCellAccessibility(*unit, target)) continue;
    power = sum(corners);
    best = {target, unit};
  }
  return best;
}

Placement TryToAttack(const Situation& situation) {
  return strongestAttack(situation, [&](CardCell& cell, CardObjectUnit& unit, const auto& opponents) {
    return attackAll(situation, cell, unit, opponents);
  });
}

Placement TryToExchange(const Situation& situation) {
  return strongestAttack(situation, [](CardCell& cell, CardObjectUnit& unit, const auto& opponents) {
    const Corners corners = projectedCorners(unit, cell);
    const auto beaten = std::ranges::count_if(opponents, [&](const Neighbour& opponent) {
      return IsSafeCard(opponent.unit) ||
             (corners[opponent.direction] > opponent.corner && !IsDangerousCard(opponent.unit));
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
