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
  std::ranges::copy_if(situation.computersUnits, std::back_inserter(units), [](const CardObjectUnit* unit) {
    return !unit->isImmune && !unit->isDestroyed && unit->visible && isAwake(unit) &&
           !unit->HasAction(Action::ANTIMAGIC);
  });
  return units;
}

// Weapons for the units with the most opponents around them
std::vector<Placement> GetWeaponForHit(const Situation& situation) {
  std::vector<Placement> moves;
  std::size_t mostOpponents = 1;
  for (const CardObjectUnit* unit : unitsToArm(situation)) {
    const std::size_t opponents = neighbours(*unit->parentCell, playersSide).size();
    if (opponents < mostOpponents) continue;
    if (opponents > mostOpponents) moves.clear();
    mostOpponents = opponents;
    for (CardObject* weapon : situation.handWeapons) {
      if (weapon->cardInfo->element == unit->cardInfo->element) moves.push_back({unit->parentCell, weapon});
    }
  }
  return moves;
}

// The strongest weapon in the hand that the unit can take, or null
CardObject* strongestWeaponFor(const CardObjectUnit& unit, const Situation& situation) {
  CardObject* strongest = nullptr;
  int highestPower = 0;
  for (CardObject* weapon : situation.handWeapons) {
    const int power = weapon->params[0];  // a weapon has only one value
    if (weapon->cardInfo->element != unit.cardInfo->element || power <= highestPower) continue;
    highestPower = power;
    strongest = weapon;
  }
  return strongest;
}

int sumOfCornersToEmptyCells(const CardObjectUnit& unit) {
  int sum = 0;
  for (int direction = 0; direction < 4; ++direction) {
    const CardCell* neighbour = unit.parentCell->connections[direction];
    if (neighbour && !neighbour->childCard) sum += unit.params[direction];
  }
  return sum;
}

// The strongest weapon for an unarmed unit that has weak corners towards many empty cells
Placement GetWeaponForDefend(const Situation& situation) {
  Placement best;
  int mostEmptySides = -1;
  int weakestCorners = 9999;  // above any sum of corners
  for (const CardObjectUnit* unit : unitsToArm(situation)) {
    if (unit->weaponPower > 0) continue;
    CardObject* weapon = strongestWeaponFor(*unit, situation);
    const int sides = emptySides(*unit->parentCell);
    const int corners = sumOfCornersToEmptyCells(*unit);
    const bool isMoreExposed = sides > mostEmptySides && corners < weakestCorners;
    if (!weapon || !isMoreExposed) continue;
    mostEmptySides = sides;
    weakestCorners = corners;
    best = {unit->parentCell, weapon};
  }
  return best;
}

}  // namespace

Placement TryToUseWeapon(const Situation& situation) {
  const Placement forHit = situation.pickRandom(GetWeaponForHit(situation));
  return forHit.isFound() ? forHit : GetWeaponForDefend(situation);
}

// Finds the cell where a spell weakens the most opponents, but none of the computer's units. At least one of
// the weakened opponents must threaten a unit of the computer.
Placement TryToUseDebuff(const Situation& situation) {
  Placement best;
  std::ptrdiff_t mostWeakened = 0;
  const auto tryCells = [&](CardObject* spell, CardObjectUnit* opponent) {
    const std::string& element = spell->cardInfo->element;
    for (CardCell* cell : situation.game.scene.supportCells) {
      const bool weakensOpponent = !cell->childCard && countWeakened({opponent}, element, *cell) > 0;
      if (!weakensOpponent) continue;
      const auto weakened = countWeakened(situation.playersUnits, element, *cell);
      if (weakened <= mostWeakened || countWeakened(situation.computersUnits, element, *cell) > 0) continue;
      mostWeakened = weakened;
      best = {cell, spell};
    }
  };

  for (const CardObjectUnit* threatened : situation.computersUnits) {
    for (CardObject* spell : situation.handDebuffs) {
      for (const Neighbour& opponent : neighbours(*threatened->parentCell, playersSide)) {
        if (isAwake(opponent.unit)) tryCells(spell, opponent.unit);
      }
    }
  }
  return best;
}

Placement GetDebuffForAttack(const Situation& situation, const CardCell& cellForMyCard,
                             const std::string& myElement, int myCorner, const Neighbour& target) {
  std::vector<Placement> moves;
  for (CardObject* spell : situation.handDebuffs) {
    const std::string& element = spell->cardInfo->element;
    const int power = spell->params[0];  // a spell has only one value
    const bool isStrongEnough = target.facingCorner - power < myCorner;
    if (!isStrongEnough) continue;
    for (CardCell* cell : situation.emptySpellsCells) {
      // A spell weakens all units within reach, except those of its own element.
      const bool weakensMyCard = element != myElement && withinReach(cellForMyCard, *cell);
      if (weakensMyCard || countWeakened({target.unit}, element, *cell) == 0) continue;
      if (countWeakened(situation.computersUnits, element, *cell) == 0) moves.push_back({cell, spell});
    }
  }
  return situation.pickRandom(moves);
}

}  // namespace battle
