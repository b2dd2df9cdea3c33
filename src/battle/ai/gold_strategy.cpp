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

// Helper functions for the rules below

bool IsAcceptableForGold(const CardObjectUnit* unit) {
  return unit && !unit->isImmune && !unit->HasAction(Action::FROZEN) && !unit->HasAction(Action::GHOST);
}

template <class Condition>
Units acceptable(const Units& units, Condition condition) {
  Units found;
  std::ranges::copy_if(units, std::back_inserter(found),
                       [&](CardObjectUnit* unit) { return IsAcceptableForGold(unit) && condition(*unit); });
  return found;
}
Units acceptable(const Units& units) {
  return acceptable(units, [](const auto&) { return true; });
}

Cells cellsOf(const Units& units) {
  Cells cells;
  std::ranges::transform(units, std::back_inserter(cells), &CardObjectUnit::parentCell);
  return cells;
}

// Returns the units for which `measure` is greatest, or none if it is below `least` for all of them.
template <class Measure>
Units greatest(Units units, Measure measure, int least = 0) {
  for (const auto* unit : units) least = std::max(least, measure(*unit));
  std::erase_if(units, [&](const auto* unit) { return measure(*unit) != least; });
  return units;
}

bool touches(const CardObjectUnit& unit, int side) {
  return side == ownSide ? unit.parentCell->influencedByEnemy : unit.parentCell->influencedByPlayer;
}

// Returns whether the condition is true for any unit of `side` that is next to this unit and can be the
// target of a golden card.
template <class Condition>
bool anyBeside(const CardObjectUnit& unit, int side, Condition condition) {
  return std::ranges::any_of(neighbours(*unit.parentCell, side), [&](const Neighbour& other) {
    return IsAcceptableForGold(other.unit) && condition(other, unit.params[other.direction]);
  });
}

bool isOpen(const CardCell* next) {
  return next && (!next->childCard || next->childCard->team == playersSide);
}
int openSides(const CardObjectUnit& unit) {
  return static_cast<int>(std::ranges::count_if(unit.parentCell->connections, isOpen));
}
int emptySidesOf(const CardObjectUnit& unit) { return emptySides(*unit.parentCell); }
int powerOf(const CardObjectUnit& unit) { return unit.GetPower(); }
int assistsOf(const CardObjectUnit& unit) { return static_cast<int>(unit.assisted.size()); }

// How much the spells around the cell would weaken the unit
int spellTotal(const CardObjectUnit& unit, const CardCell& cell) {
  int total = 0;
  for (const auto& [element, power] : cell.debuffs) total += element == unit.cardInfo->element ? 0 : power;
  return total;
}

// The rules return the cells where their card is worth playing. A cell that is listed twice is twice as
// likely to be chosen.

// The player's units with the highest corner towards an empty cell
Cells forStrongest(const Situation& situation) {
  Cells cells;
  int highest = 0;
  for (const CardCell* danger : situation.dangerCells) {
    for (const Neighbour& opponent : neighbours(*danger, playersSide)) {
      if (opponent.corner < highest) continue;
      if (opponent.corner > highest) cells.clear();
      highest = opponent.corner;
      if (IsAcceptableForGold(opponent.unit)) cells.push_back(opponent.unit->parentCell);
    }
  }
  return cells;
}

// The strongest unit whose copy would be safe in every empty cell next to it
Cells forClone(const Situation& situation) {
  int highest = -1;
  for (const CardObjectUnit* unit : situation.ownUnits) {
    const bool isSafe = std::ranges::all_of(unit->parentCell->connections, [&](const CardCell* next) {
      if (!next || next->childCard) return true;
      const int change = 1 - spellTotal(*unit, *next);
      for (int direction = 0; direction < 4; ++direction) {
        if (next->influencePlayer[direction] > unit->params[direction] + change) return false;
      }
      return true;
    });
    if (isSafe) highest = std::max(highest, unit->GetPower());
  }
  return cellsOf(acceptable(situation.ownUnits, [&](const CardObjectUnit& unit) {
    return emptySidesOf(unit) > 0 && unit.GetPower() == highest;
  }));
}

// The strongest spells that weaken a unit of the computer. Units that beat all their opponents in spite of
// the spells are ignored.
Cells forEvaporate(const Situation& situation) {
  Cells cells;
  for (const CardObjectUnit* unit : situation.ownUnits) {
    const CardCell& cell = *unit->parentCell;
    const auto opponents = neighbours(cell, playersSide);
    const bool matters = opponents.empty() || std::ranges::any_of(opponents, [&](const Neighbour& opponent) {
                           return opponent.corner >= unit->params[opponent.direction];
                         });
    if (!matters) continue;
    std::vector<CardObjectSpell*> spells = cell.debuffCards;
    std::erase_if(spells,
                  [&](const auto* spell) { return spell->cardInfo->element == unit->cardInfo->element; });
    if (spells.empty()) continue;
    const auto power = [](const CardObjectSpell* spell) { return spell->params[0]; };
    const int strongest = power(std::ranges::max(spells, {}, power));
    for (CardObjectSpell* spell : spells) {
      if (power(spell) == strongest) cells.push_back(spell->parentCell);
    }
  }
  return cells;
}

// Among the units that tie with an opponent, chooses the one with the most open sides. The first unit with an
// open side is considered too, unless a unit that ties comes before it.
Cells forBerserk(const Situation& situation) {
  Units units;
  for (CardObjectUnit* unit : acceptable(situation.ownUnits)) {
    if (unit->weaponPower > 0 || unit->HasAction(Action::BERSERK)) continue;
    const bool ties = anyBeside(*unit, playersSide, [&](const Neighbour& opponent, int corner) {
      return opponent.corner == corner && std::ranges::max(unit->params) > corner;
    });
    if (ties || (units.empty() && openSides(*unit) > 0)) units.push_back(unit);
  }
  const auto mostOpen =
      std::ranges::max_element(units, {}, [](const auto* unit) { return openSides(*unit); });
  return mostOpen == units.end() || openSides(**mostOpen) == 0 ? Cells{} : Cells{(*mostOpen)->parentCell};
}

// Opponents that a unit of the computer would beat if their left and right corners were swapped
// (`oneDirection` is 1), or their upper and lower ones (0)
Cells forSwap(const Situation& situation, int oneDirection) {
  Cells cells;
  for (const CardObjectUnit* unit : acceptable(situation.ownUnits)) {
    for (const Neighbour& opponent : neighbours(*unit->parentCell, playersSide)) {
      const int corner = unit->params[opponent.direction];
      if (opponent.direction % 2 == oneDirection && IsAcceptableForGold(opponent.unit) &&
          opponent.corner >= corner && opponent.unit->params[opponent.direction] < corner) {
        cells.push_back(opponent.unit->parentCell);
      }
    }
  }
  return cells;
}
Cells forMirror(const Situation& situation) { return forSwap(situation, 1); }
Cells forHorizon(const Situation& situation) { return forSwap(situation, 0); }

// Voodoo makes an opponent change sides. Chooses the opponents that none of the player's units around them
// could beat afterwards. If there are none, chooses the strongest opponent that has no unit of the player
// next to it.
Cells forVoodoo(const Situation& situation) {
  const Units winners = acceptable(situation.playerUnits, [](const CardObjectUnit& unit) {
    return !unit.HasAction(Action::VOODOO) && touches(unit, playersSide) &&
           !anyBeside(unit, playersSide, [&](const Neighbour& other, int corner) {
             return other.corner > corner - assistsOf(unit);
           });
  });
  if (!winners.empty()) return cellsOf(winners);
  return cellsOf(greatest(acceptable(situation.playerUnits,
                                     [](const CardObjectUnit& unit) {
                                       return !unit.HasAction(Action::VOODOO) && !touches(unit, playersSide);
                                     }),
                          powerOf));
}

// Banish makes a unit of the computer change sides. Chooses units that have no opponent next to them, and
// that all neighbouring units of the computer could beat afterwards.
Cells forBanish(const Situation& situation) {
  return cellsOf(acceptable(situation.ownUnits, [](const CardObjectUnit& unit) {
    return !unit.HasAction(Action::BANISH) && touches(unit, ownSide) && !touches(unit, playersSide) &&
           std::ranges::all_of(neighbours(*unit.parentCell, ownSide), [&](const Neighbour& other) {
             return other.corner > unit.params[other.direction] - assistsOf(unit);
           });
  }));
}

// The unit with the highest corner towards an open side, among those with the most open sides
Cells forCloack(const Situation& situation) {
  Cells best;
  int highest = 0;
  for (const CardObjectUnit* unit : greatest(acceptable(situation.ownUnits), openSides)) {
    for (int direction = 0; direction < 4; ++direction) {
      if (!isOpen(unit->parentCell->connections[direction]) || unit->params[direction] <= highest) continue;
      highest = unit->params[direction];
      best = {unit->parentCell};
    }
  }
  return best;
}

// Weakened units that would beat all their opponents without the spells. If there are none, looks at the
// units with the most empty cells around them, and chooses those that are weakened and have no opponents.
Cells forAntimagic(const Situation& situation) {
  const auto gain = [](const CardObjectUnit& unit) { return spellTotal(unit, *unit.parentCell); };
  const Units winners = acceptable(situation.ownUnits, [&](const CardObjectUnit& unit) {
    return gain(unit) > 0 && touches(unit, playersSide) &&
           !anyBeside(unit, playersSide, [&](const Neighbour& opponent, int corner) {
             return opponent.corner >= corner + gain(unit);
           });
  });
  if (!winners.empty()) return cellsOf(winners);
  Units roomiest = greatest(acceptable(situation.ownUnits), emptySidesOf);
  std::erase_if(roomiest, [&](const auto* unit) { return gain(*unit) <= 0 || touches(*unit, playersSide); });
  return cellsOf(roomiest);
}

// Offering costs a point of health and gives an extra phase. It is only played when the player has at most 2
// points left.
Cells forOffering(const Situation& situation) {
  if (situation.game.enemy.health <= 1 || situation.game.user.health > 2) return {};
  Cells cells = cellsOf(acceptable(situation.ownUnits));
  if (cells.size() > 1) cells.resize(1);
  return cells;
}

// A unit marked with suicide takes its attacker with it, so the best target is the one that can be attacked
// from the most sides.
Cells forSuicide(const Situation& situation) {
  return cellsOf(greatest(acceptable(situation.ownUnits), emptySidesOf));
}

// Sacrifice destroys a unit to restore a point of health, so it is only played when 2 or less are left.
// Chooses units enclosed by others of their side that are at least as strong; if there are none, those with
// the most weak corners.
Cells forSacrifice(const Situation& situation) {
  if (situation.game.enemy.health > 2) return {};
  const Units idle = acceptable(situation.ownUnits, [](const CardObjectUnit& unit) {
    return !touches(unit, playersSide) && emptySidesOf(unit) == 0 &&
           std::ranges::none_of(neighbours(*unit.parentCell, ownSide), [&](const Neighbour& other) {
             return other.corner < unit.params[other.direction];
           });
  });
  if (!idle.empty()) return cellsOf(idle);
  return cellsOf(greatest(acceptable(situation.ownUnits), [](const CardObjectUnit& unit) {
    return static_cast<int>(std::ranges::count_if(unit.params, [](int corner) { return corner <= 3; }));
  }));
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
  CardObject* card = situation.pickRandom(situation.handGold);
  if (!card) return {};
  Cells cells = targetsForGold(situation, card->cardInfo->name);
  std::erase_if(cells, [&](const CardCell* cell) { return Repels(*cell->childCard, *card); });
  return {situation.pickRandom(cells), card};
}

}  // namespace battle
