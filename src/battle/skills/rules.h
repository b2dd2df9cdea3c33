// The rules that units' skills follow, and the parameters that each card passes to its rule.
#pragma once

#include <memory>

#include "battle/skills/skill.h"

namespace battle {

using SkillPtr = std::unique_ptr<Skill>;
using Rule = SkillPtr(CardObjectUnit& owner, const SkillRow& row);

template <class Type>
SkillPtr create(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Type>(owner, row);
}

// Kinds of units that a skill ignores. They differ from card to card, so every SkillRow lists them.
enum IgnoredKind : unsigned {
  NOBODY = 0,
  IMMUNE = 1,
  FROZEN = 2,  // FROZEN, GHOST and ANTIMAGIC: units with the marker of that name
  GHOST = 4,
  ANTIMAGIC = 8,
  BEATEN = 16,    // attacked or destroyed
  LEAVING = 32,   // about to leave the board
  HARMLESS = 64,  // can't attack
  MEKKA = 128,
  MINOTAUR = 256,
  RAGING = 512,  // an ogre or a golem that still has its skill
  HYPNOTIST = 1024,
  RIVAL = 2048  // has a skill with the same rule, and can still use it
};

// The parameters that a card passes to its rule. {"c_red_goblin", ShiftElement, U_SETUP, "fire", +1, FROZEN}:
// when a goblin arrives, all units of fire except frozen ones gain 1 on each corner.
struct SkillRow {
  const char* card;
  Rule* rule;
  Skill::Condition useCondition;
  const char* element;
  int amount;
  unsigned ignored;
};

// Whether the unit is of one of the kinds that this skill ignores.
bool isIgnoredBy(const SkillRow& skill, const CardObjectUnit& unit);

// Rules for foes beside the unit. Each acts once.
Rule TurnCorner;     // swaps a corner that would lose with the strongest one (its index is the amount)
Rule GrowAmongFoes;  // with two or more foes: raises all corners by the amount for one resolution pass
Rule TakeOverFoe;    // makes a foe of the element change sides if one of its corners is 0
// Sets the corner that faces a foe of the element to the amount for one resolution pass, unless the foe would
// lose anyway.
Rule GuardCorner;

// Rules for all units of an element
Rule ShiftElement;  // changes the corners of every unit of the element, once
Rule ShiftOthers;   // changes the corners of every unit that isn't of the element, once

// Rules that act once, when the unit arrives. IgnoreSpells, DispelSpells, DevourSpells and RecastSpells
// affect the spells within reach. The rules GrowBy... count cells on the whole board, and raise all corners
// by the amount for each of them. With three units on the board, GrowByUnits with +3 adds 9.
Rule IgnoreSpells, DispelSpells, DevourSpells, RecastSpells;
Rule GrowByUnits, GrowByRoom;        // count the unit cells that are occupied, or free
Rule GrowBySpells, GrowBySpellRoom;  // count the support cells that are occupied, or free
Rule EarnCoins, EarnCatalyst, EarnDiamond, EarnScroll;
Rule Idle;  // does nothing, but the unit loses the mark of a skilled unit

// Rules for a unit that is beaten
Rule TradeWithVictor;  // the unit and the one that beat it each go to the other side's hand
Rule ShieldFriends, FreezeFoes, LeaveStench;  // affect the units or cells around the unit's first cell
Rule HauntCell;                               // stays on its cell as a ghost
Rule SplitInTwo;                              // leaves up to two copies on cells nearby
Rule Reborn;  // returns on a free cell; its old cell changes to the rule's element

// Rules that return the unit to its hand, without its skill
Rule ReturnWithFoe;    // if a foe beside it has a skill; the foe also loses its skill and returns to its hand
Rule ReturnFromFoe;    // if a foe beside it would beat it
Rule ReturnByBeating;  // after it has beaten a unit
Rule ReturnWithSpell;  // if a spell of a different element is within reach; the spell is removed

// Rules that move the unit, or a foe, to another cell
Rule MoveOntoBeaten;        // moves to the cell of the first unit that it has beaten
Rule MoveAway;              // moves to a free cell if a foe beside it would beat it
Rule PushFoe, SwapWithFoe;  // move a foe that would beat the unit to a free cell, or swap cells with it

// Rules that copy the unit once, without its skill. CopyNextToSpell puts the copy near a spell of the element
// that reaches the unit. CopyNextToUnit puts it near the unit itself if that has a neighbour. CopyOntoBeaten
// puts it onto the cell of a unit that it has beaten.
Rule CopyNextToSpell, CopyNextToUnit, CopyOntoBeaten;

// Rules that destroy a foe. ShootWhenAlone destroys a random one if the unit has no neighbours. ShootAsWreck
// destroys a random one three phases after the unit was beaten. StrikeBack destroys the one that has beaten
// the unit.
Rule ShootWhenAlone, ShootAsWreck, StrikeBack;

// Rules for fights
Rule DoubleCorners;  // doubles corners for one resolution pass if only that beats a foe of the element
// Sets the corner that faces a foe to the amount, if the foe is the unit's only neighbour and would not lose
// otherwise.
Rule RageAtFoe;
Rule HealByBeating;  // heals its side when it beats a unit of the element

// Rules for rituals, which take effect after three phases. CastFlames casts up to four flames around the
// unit. CastFreeze freezes a foe. CastDrain takes the corners of a foe. CastLikeness turns the unit into a
// copy of a foe.
Rule CastFlames, CastFreeze, CastDrain, CastLikeness;

// Rules that raise all corners by the amount, once
Rule GrowByWeapon, GrowBySpell;  // when either side plays a weapon, or a spell
Rule GrowByLoss, GrowByKill;     // when another unit of its side falls, or a unit of the other side

}  // namespace battle
