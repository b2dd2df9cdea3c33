#include <algorithm>

#include "battle/ai/strategies.h"
#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/game.h"

namespace battle {

namespace {

// Counts the units that would be weakened by a spell of this element in this cell
auto countWeakened(const std::vector<CardObjectUnit*>& units, const std::string& element,
                   const CardCell& cell) {
  return std::ranges::count_if(units, [&](const CardObjectUnit* unit) {
    return unit->cardInfo->element != element && withinReach(*unit->parentCell, cell);
  });
}

bool isAwake(const CardObjectUnit* unit) {
  return !unit->HasAction(Action::FROZEN) && !unit->HasAction(Action::GHOST);
}

std::vector<CardObjectUnit*> unitsToArm(const Situation& situation) {
  std::vector<CardObjectUnit*> units;
  std::ranges::copy_if(situation.ownUnits, std::back_inserter(units), [](const CardObjectUnit* unit) {
    return !unit->isImmune && !unit->isDestroyed && unit->visible && isAwake(unit) &&
           !unit->HasAction(Action::ANTIMAGIC);
  });
  return units;
}

// Weapons for the units with the most opponents around them
std::vector<Placement> GetWeaponForHit(const Situation& situation) {
  std::vector<Placement> found;
  std::size_t most = 1;
  for (const CardObjectUnit* unit : unitsToArm(situation)) {
    const std::size_t opponents = neighbours(*unit->parentCell, playersSide).size();
    if (opponents < most) continue;
    if (opponents > most) found.clear();
    most = opponents;
    for (CardObject* weapon : situation.handWeapons) {
      if (weapon->cardInfo->element == unit->cardInfo->element) found.push_back({unit->parentCell, weapon});
    }
  }
  return found;
}

// The strongest weapon for an unarmed unit that has weak corners towards many empty cells
Placement GetWeaponForDefend(const Situation& situation) {
  Placement best;
  int mostEmpty = -1, weakest = 9999;
  for (const CardObjectUnit* unit : unitsToArm(situation)) {
    if (unit->weaponPower > 0) continue;
    CardObject* strongest = nullptr;
    for (CardObject* weapon : situation.handWeapons) {
      if (weapon->cardInfo->element != unit->cardInfo->element) continue;
      if (weapon->params[0] > (strongest ? strongest->params[0] : 0)) strongest = weapon;
    }
    const CardCell& cell = *unit->parentCell;
    int corners = 0;
    for (int direction = 0; direction < 4; ++direction) {
      const CardCell* next = cell.connections[direction];
      if (next && !next->childCard) corners += unit->params[direction];
    }
    if (!strongest || emptySides(cell) <= mostEmpty || corners >= weakest) continue;
    mostEmpty = emptySides(cell);
    weakest = corners;
    best = {unit->parentCell, strongest};
  }
  return best;
}

}  // namespace

Placement TryToUseWeapon(const Situation& situation) {
  const Placement forHit = situation.pickRandom(GetWeaponForHit(situation));
  return forHit.enemyCard ? forHit : GetWeaponForDefend(situation);
}

// Finds the cell where a spell weakens the most opponents, but none of the computer's units. At least one of
// the weakened opponents must threaten a unit of the computer.
Placement TryToUseDebuff(const Situation& situation) {
  Placement best;
  std::ptrdiff_t most = 0;
  for (const CardObjectUnit* threatened : situation.ownUnits) {
    for (CardObject* spell : situation.handSpells) {
      const std::string& element = spell->cardInfo->element;
      for (const Neighbour& opponent : neighbours(*threatened->parentCell, playersSide)) {
        if (!isAwake(opponent.unit)) continue;
        for (CardCell* cell : situation.game.scene.supportCells) {
          if (cell->childCard || countWeakened({opponent.unit}, element, *cell) == 0) continue;
          const auto weakened = countWeakened(situation.playerUnits, element, *cell);
          if (weakened <= most || countWeakened(situation.ownUnits, element, *cell) > 0) continue;
          most = weakened;
          best = {cell, spell};
        }
      }
    }
  }
  return best;
}

Placement GetDebuffForAttack(const Situation& situation, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target) {
  std::vector<Placement> found;
  for (CardObject* spell : situation.handSpells) {
    const std::string& element = spell->cardInfo->element;
    if (myCorner <= target.corner - spell->params[0]) continue;
    for (CardCell* cell : situation.emptySpellsCells) {
      const bool sparesMine = element == myElement || !withinReach(cellForMyCard, *cell);
      if (sparesMine && countWeakened({target.unit}, element, *cell) > 0 &&
          countWeakened(situation.ownUnits, element, *cell) == 0) {
        found.push_back({cell, spell});
      }
    }
  }
  return situation.pickRandom(found);
}

}  // namespace battle
