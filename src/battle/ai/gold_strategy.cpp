// Chooses a golden card and its target. The rules in this file must only choose allowed targets, because the
// mode doesn't check the computer's golden cards, except for antimagic.
#include <algorithm>

#include "battle/ai/strategies.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/placement.h"
#include "battle/game.h"
#include "battle/user.h"

namespace battle {

namespace {

using Units = std::vector<CardObjectUnit*>;
using Cells = std::vector<CardCell*>;

bool IsAcceptableForGold(const CardObjectUnit* unit) {
  return unit && !unit->isImmune && !unit->HasAction(Action::FROZEN) && !unit->HasAction(Action::GHOST);
}

// Returns those of the units that can be the target of a golden card, and for which the condition is true.
template <class Condition>
Units targetsAmong(Units units, Condition condition) {
  std::erase_if(units, [&](const auto* unit) { return !IsAcceptableForGold(unit) || !condition(*unit); });
  return units;
}
Units targetsAmong(const Units& units) {
  return targetsAmong(units, [](const auto&) { return true; });
}

Cells cellsOf(const Units& units) {
  Cells cells;
  std::ranges::transform(units, std::back_inserter(cells), &CardObjectUnit::parentCell);
  return cells;
}

// Returns the units for which `measure` is greatest, or none if it is below 0 for all of them.
template <class Measure>
Units greatest(Units units, Measure measure) {
  int greatestValue = 0;
  for (const auto* unit : units) greatestValue = std::max(greatestValue, measure(*unit));
  std::erase_if(units, [&](const auto* unit) { return measure(*unit) != greatestValue; });
  return units;
}

bool hasNeighbours(const CardObjectUnit& unit, int side) { return hasNeighbours(*unit.parentCell, side); }

// The value of the unit's corner in this direction
int cornerTowards(const CardObjectUnit& unit, int direction) { return unit.params[direction]; }
// Friends next to a unit assist it: each adds 1 to all its corners, until the unit changes sides.
int cornerWithoutAssists(const CardObjectUnit& unit, int direction) {
  return cornerTowards(unit, direction) - static_cast<int>(unit.assisted.size());
}

// Returns whether the condition is true for any unit of `side` that is next to this unit and can be the
// target of a golden card.
template <class Condition>
bool anyBeside(const CardObjectUnit& unit, int side, Condition condition) {
  return std::ranges::any_of(neighbours(*unit.parentCell, side), [&](const Neighbour& neighbour) {
    return IsAcceptableForGold(neighbour.unit) && condition(neighbour);
  });
}

// A unit can be attacked from a neighbouring cell that is empty or contains a card of the player.
bool isOpen(const CardCell* neighbour) {
  return neighbour && (!neighbour->childCard || neighbour->childCard->team == playersSide);
}
int openSides(const CardObjectUnit& unit) {
  return static_cast<int>(std::ranges::count_if(unit.parentCell->connections, isOpen));
}
int emptySidesOf(const CardObjectUnit& unit) { return emptySides(*unit.parentCell); }
int powerOf(const CardObjectUnit& unit) { return unit.GetPower(); }

// How much the spells around the cell would lower each corner of the unit
int lossToSpells(const CardObjectUnit& unit, const CardCell& cell) {
  int loss = 0;
  for (const auto& [element, power] : cell.debuffs) {
    if (element != unit.cardInfo->element) loss += power;
  }
  return loss;
}

// The rules return the cells where their card is worth playing. A cell listed twice is chosen twice as often.

// The player's units with the highest corner towards an empty cell. If only units that can't be targets have
// such a corner, the card isn't worth playing.
Cells forStrongest(const Situation& situation) {
  Cells cells;
  int highestCorner = 0;
  for (const CardCell* emptyCell : situation.dangerCells) {
    for (const Neighbour& opponent : neighbours(*emptyCell, playersSide)) {
      if (opponent.facingCorner < highestCorner) continue;
      if (opponent.facingCorner > highestCorner) cells.clear();
      highestCorner = opponent.facingCorner;
      if (IsAcceptableForGold(opponent.unit)) cells.push_back(opponent.unit->parentCell);
    }
  }
  return cells;
}

// Returns whether no unit of the player could beat a copy of the unit in this cell.
bool isSafeForCopy(const CardObjectUnit& unit, const CardCell& cell) {
  constexpr int gainByAssist = 1;  // the unit and its copy strengthen each other
  const int change = gainByAssist - lossToSpells(unit, cell);
  for (int direction = 0; direction < 4; ++direction) {
    const int cornerOfCopy = cornerTowards(unit, direction) + change;
    // The corner with which the player's unit in this direction faces the cell, or 0 if there is none
    const int opposingCorner = cell.influencePlayer[direction];
    if (opposingCorner > cornerOfCopy) return false;
  }
  return true;
}

// Clone places a copy in an empty cell next to the unit. Finds the strongest unit whose copy would be safe in
// all these cells, and chooses the units of the same power that have such a cell. An enclosed unit has none,
// but counts as safe. So the card may not be worth playing if the strongest unit is enclosed.
Cells forClone(const Situation& situation) {
  int powerOfStrongest = -1;
  for (const CardObjectUnit* unit : situation.computersUnits) {
    const bool isCopySafe = std::ranges::all_of(unit->parentCell->connections, [&](const CardCell* cell) {
      const bool isEmpty = cell && !cell->childCard;
      return !isEmpty || isSafeForCopy(*unit, *cell);
    });
    if (isCopySafe) powerOfStrongest = std::max(powerOfStrongest, powerOf(*unit));
  }
  return cellsOf(targetsAmong(situation.computersUnits, [&](const CardObjectUnit& unit) {
    return emptySidesOf(unit) > 0 && powerOf(unit) == powerOfStrongest;
  }));
}

// Returns whether the unit beats all its opponents. This is false if it has none.
bool beatsAllOpponents(const CardObjectUnit& unit) {
  const auto opponents = neighbours(*unit.parentCell, playersSide);
  return !opponents.empty() && std::ranges::all_of(opponents, [&](const Neighbour& opponent) {
    return opponent.facingCorner < cornerTowards(unit, opponent.direction);
  });
}

// The strongest spells that weaken a unit of the computer, unless it beats all its opponents in spite of them
Cells forEvaporate(const Situation& situation) {
  Cells cells;
  for (const CardObjectUnit* unit : situation.computersUnits) {
    if (beatsAllOpponents(*unit)) continue;
    std::vector<CardObjectSpell*> spells = unit->parentCell->debuffCards;
    const std::string& element = unit->cardInfo->element;  // spells of the same element don't weaken the unit
    std::erase_if(spells, [&](const auto* spell) { return spell->cardInfo->element == element; });
    if (spells.empty()) continue;
    const auto power = [](const CardObjectSpell* spell) { return spell->params[0]; };
    const int highestPower = power(std::ranges::max(spells, {}, power));
    for (CardObjectSpell* spell : spells) {
      if (power(spell) == highestPower) cells.push_back(spell->parentCell);
    }
  }
  return cells;
}

// Berserk raises all corners to the highest one, so a tie can become a victory. Chooses the first unit with
// an open side, unless a unit that would win a tie has more of them.
Cells forBerserk(const Situation& situation) {
  const auto wouldWinTie = [](const CardObjectUnit& unit) {
    return anyBeside(unit, playersSide, [&](const Neighbour& opponent) {
      const int unitsCorner = cornerTowards(unit, opponent.direction);
      const bool isTie = opponent.facingCorner == unitsCorner;
      return isTie && std::ranges::max(unit.params) > unitsCorner;
    });
  };
  const Units candidates = targetsAmong(situation.computersUnits, [&](const CardObjectUnit& unit) {
    const bool isStrengthened = unit.weaponPower > 0 || unit.HasAction(Action::BERSERK);
    return !isStrengthened && openSides(unit) > 0;
  });
  if (candidates.empty()) return {};
  const CardObjectUnit* best = candidates.front();  // even if it wouldn't win a tie
  for (const CardObjectUnit* unit : candidates) {
    if (wouldWinTie(*unit) && openSides(*unit) > openSides(*best)) best = unit;
  }
  return {best->parentCell};
}

enum class Axis { vertical, horizontal };

// Opponents that a unit of the computer would beat if their two corners on this axis were swapped
Cells forSwap(const Situation& situation, Axis axis) {
  Cells cells;
  for (const CardObjectUnit* unit : targetsAmong(situation.computersUnits)) {
    for (const Neighbour& opponent : neighbours(*unit->parentCell, playersSide)) {
      const int direction = opponent.direction;  // from the unit to the opponent
      const bool isHorizontal = direction == CardCell::left || direction == CardCell::right;
      const bool isOnAxis = isHorizontal == (axis == Axis::horizontal);
      if (!isOnAxis || !IsAcceptableForGold(opponent.unit)) continue;  // the card can't be played on it
      const int unitsCorner = cornerTowards(*unit, direction);
      const int farCorner = cornerTowards(*opponent.unit, direction);  // faces the unit after the swap
      const bool winsNow = unitsCorner > opponent.facingCorner, winsAfterSwap = unitsCorner > farCorner;
      if (!winsNow && winsAfterSwap) cells.push_back(opponent.unit->parentCell);
    }
  }
  return cells;
}
Cells forMirror(const Situation& situation) { return forSwap(situation, Axis::horizontal); }
Cells forHorizon(const Situation& situation) { return forSwap(situation, Axis::vertical); }

// Voodoo makes a unit of the player change to the computer's side. Chooses units that none of their former
// friends next to them could beat then. If there are none, chooses the strongest unit without such friends.
Cells forVoodoo(const Situation& situation) {
  const auto losesToFormerFriends = [](const CardObjectUnit& unit) {
    return anyBeside(unit, playersSide, [&](const Neighbour& formerFriend) {
      return formerFriend.facingCorner > cornerWithoutAssists(unit, formerFriend.direction);
    });
  };
  const Units survivors = targetsAmong(situation.playersUnits, [&](const CardObjectUnit& unit) {
    return !unit.HasAction(Action::VOODOO) && hasNeighbours(unit, playersSide) && !losesToFormerFriends(unit);
  });
  if (!survivors.empty()) return cellsOf(survivors);

  const Units loners = targetsAmong(situation.playersUnits, [](const CardObjectUnit& unit) {
    return !unit.HasAction(Action::VOODOO) && !hasNeighbours(unit, playersSide);
  });
  return cellsOf(greatest(loners, powerOf));
}

// Banish makes a unit of the computer change to the player's side. If its former friends beat it there, this
// costs the player a point of health. Chooses units that all their neighbours could beat afterwards, and that
// have no opponent next to them.
Cells forBanish(const Situation& situation) {
  const auto losesToAllFormerFriends = [](const CardObjectUnit& unit) {
    const auto friends = neighbours(*unit.parentCell, computersSide);
    return std::ranges::all_of(friends, [&](const Neighbour& formerFriend) {
      return formerFriend.facingCorner > cornerWithoutAssists(unit, formerFriend.direction);
    });
  };
  return cellsOf(targetsAmong(situation.computersUnits, [&](const CardObjectUnit& unit) {
    return !unit.HasAction(Action::BANISH) && hasNeighbours(unit, computersSide) &&
           !hasNeighbours(unit, playersSide) && losesToAllFormerFriends(unit);
  }));
}

// Cloack hides a unit's corners from the player. Chooses the unit with the highest corner towards an open
// side, among those with the most open sides.
Cells forCloack(const Situation& situation) {
  Cells best;
  int highestCorner = 0;
  for (const CardObjectUnit* unit : greatest(targetsAmong(situation.computersUnits), openSides)) {
    for (int direction = 0; direction < 4; ++direction) {
      const int corner = cornerTowards(*unit, direction);
      if (!isOpen(unit->parentCell->connections[direction]) || corner <= highestCorner) continue;
      highestCorner = corner;
      best = {unit->parentCell};
    }
  }
  return best;
}

// Antimagic frees a unit from the spells that weaken it. Chooses weakened units that would then beat all
// their opponents. If there are none, chooses weakened units without opponents, among those with the most
// empty cells around them.
Cells forAntimagic(const Situation& situation) {
  const auto isWeakened = [](const CardObjectUnit& unit) { return lossToSpells(unit, *unit.parentCell) > 0; };
  const auto wouldBeatAll = [](const CardObjectUnit& unit) {
    const bool isAnyUnbeaten = anyBeside(unit, playersSide, [&](const Neighbour& opponent) {
      const int unitsCorner = cornerTowards(unit, opponent.direction);
      const int cornerWithoutSpells = unitsCorner + lossToSpells(unit, *unit.parentCell);
      return opponent.facingCorner >= cornerWithoutSpells;
    });
    return !isAnyUnbeaten;
  };
  const Units winners = targetsAmong(situation.computersUnits, [&](const CardObjectUnit& unit) {
    return isWeakened(unit) && hasNeighbours(unit, playersSide) && wouldBeatAll(unit);
  });
  if (!winners.empty()) return cellsOf(winners);

  const Units roomiest = greatest(targetsAmong(situation.computersUnits), emptySidesOf);
  return cellsOf(targetsAmong(roomiest, [&](const CardObjectUnit& unit) {
    return isWeakened(unit) && !hasNeighbours(unit, playersSide);
  }));
}

// Offering costs a point of health and gives an extra phase. It is only played near the player's defeat.
Cells forOffering(const Situation& situation) {
  const bool isAffordable = situation.game.enemy.health > 1;
  const bool isPlayerNearDefeat = situation.game.user.health <= 2;
  if (!isAffordable || !isPlayerNearDefeat) return {};
  Cells cells = cellsOf(targetsAmong(situation.computersUnits));
  if (cells.size() > 1) cells.resize(1);  // any unit will do
  return cells;
}

// A unit marked with suicide takes its attacker with it, so the best target is the one that can be attacked
// from the most sides.
Cells forSuicide(const Situation& situation) {
  return cellsOf(greatest(targetsAmong(situation.computersUnits), emptySidesOf));
}

// Sacrifice destroys a unit to restore a point of health, so it is only played when 2 or less are left.
// Chooses units enclosed by others of their side that are at least as strong; if there are none, those with
// the most weak corners.
Cells forSacrifice(const Situation& situation) {
  const auto& computersHealth = situation.game.enemy.health;  // the computer is the player's enemy
  if (computersHealth > 2) return {};
  const auto areFriendsAsStrong = [](const CardObjectUnit& unit) {
    return std::ranges::all_of(neighbours(*unit.parentCell, computersSide), [&](const Neighbour& neighbour) {
      return neighbour.facingCorner >= cornerTowards(unit, neighbour.direction);
    });
  };
  const Units enclosed = targetsAmong(situation.computersUnits, [&](const CardObjectUnit& unit) {
    const bool isEnclosedByFriends = emptySidesOf(unit) == 0 && !hasNeighbours(unit, playersSide);
    return isEnclosedByFriends && areFriendsAsStrong(unit);
  });
  if (!enclosed.empty()) return cellsOf(enclosed);

  const auto weakCorners = [](const CardObjectUnit& unit) {
    constexpr int weak = 3;
    return static_cast<int>(std::ranges::count_if(unit.params, [](int corner) { return corner <= weak; }));
  };
  return cellsOf(greatest(targetsAmong(situation.computersUnits), weakCorners));
}

struct SpellRule {
  const char* cardID;
  Cells (*targets)(const Situation&);
};
constexpr SpellRule rules[] = {
    {"sp_yellow_deathcall", forStrongest}, {"sp_red_smash", forStrongest},
    {"sp_green_toxin", forStrongest},      {"sp_blue_frozen", forStrongest},
    {"sp_blue_clone", forClone},           {"sp_yellow_evaporate", forEvaporate},
    {"sp_red_berserk", forBerserk},        {"sp_blue_mirror", forMirror},
    {"sp_blue_horizon", forHorizon},       {"sp_green_voodoo", forVoodoo},
    {"sp_red_banish", forBanish},          {"sp_yellow_cloack", forCloack},
    {"sp_blue_antimagic", forAntimagic},   {"sp_green_offering", forOffering},
    {"sp_red_suicide", forSuicide},        {"sp_yellow_sacrifice", forSacrifice},
};

}  // namespace

std::vector<CardCell*> targetsForGold(const Situation& situation, const std::string& cardID) {
  const SpellRule* rule = std::ranges::find(rules, cardID, &SpellRule::cardID);
  return rule == std::end(rules) ? Cells{} : rule->targets(situation);
}

// Tries only one golden card, chosen at random, even if it has no worthwhile target.
Placement TryToUseGold(const Situation& situation) {
  CardObject* card = situation.pickRandom(situation.handSpecials);
  if (!card) return {};
  Cells cells = targetsForGold(situation, card->cardInfo->name);
  std::erase_if(cells, [&](const CardCell* cell) { return Repels(*cell->childCard, *card); });
  return {situation.pickRandom(cells), card};  // the cell is null if none is left
}

}  // namespace battle
