// The rules of units with a skill, and the parameters that each card gives its rule.
#pragma once

#include <memory>

#include "battle/skills/skill.h"

namespace battle {

using Rule = std::unique_ptr<Skill>(CardObjectUnit& owner, const SkillRow& row);

// Units that a rule ignores. They differ from card to card, so every row lists them.
enum PassedOver : unsigned {
  NOBODY = 0,
  IMMUNE = 1,
  FROZEN = 2,  // FROZEN, GHOST and ANTIMAGIC are marker words on the unit
  GHOST = 4,
  ANTIMAGIC = 8,
  BEATEN = 16,    // attacked or destroyed
  LEAVING = 32,   // about to leave the board
  HARMLESS = 64,  // can't attack
  MEKKA = 128,
  MINOTAUR = 256,
  RAGING = 512,  // an ogre or a golem that still has its skill
  HYPNOTIST = 1024,
  RIVAL = 2048  // has the same rule and can still use it
};

// What a card gives its rule. {"c_red_goblin", ShiftElement, U_SETUP, "fire", +1, FROZEN}: when a goblin
// arrives, all units of fire except frozen ones gain 1 on each corner.
struct SkillRow {
  const char* card;
  Rule* rule;  // null: the card has a skill that does nothing
  Skill::Condition acts;
  const char* element;
  int amount;
  unsigned passesOver;
};

// Once, against foes beside the unit
Rule TurnCorner;  // if a foe would win: swaps the facing corner with the strongest, whose index is the amount
Rule GrowAmongFoes;  // with two or more foes beside it: raises all its corners by the amount for one pass
Rule TakeOverFoe;    // a foe of the element with a corner of 0 changes sides
Rule GuardCorner;    // if a foe of the element wouldn't lose: the facing corner is the amount for a pass

// Whole elements
Rule ShiftElement;  // changes the corners of every unit of the element, once
Rule ShiftOthers;   // changes the corners of every unit of another element, once

// Once, on arrival. Only spells in reach are affected. A unit grows by the amount for each thing that it
// counts on the whole board: with three units there, GrowByUnits with +3 adds 9.
Rule IgnoreSpells, DispelSpells, DevourSpells, RecastSpells;
Rule GrowByUnits, GrowByRoom;        // count cells with a unit, cells without one
Rule GrowBySpells, GrowBySpellRoom;  // count support cells with a spell, without one
Rule EarnCoins, EarnCatalyst, EarnDiamond, EarnScroll;
Rule Idle;  // only removes the mark of a skilled unit

// When beaten
Rule TradeWithVictor;                         // it and the unit that beat it go to each other's hands
Rule ShieldFriends, FreezeFoes, LeaveStench;  // act around the cell where it stood in its first pass
Rule HauntCell;                               // stays on its cell as a ghost
Rule SplitInTwo;                              // leaves copies nearby
Rule Reborn;  // returns on a free cell; the cell where it fell takes on its element

// Back to the hand, without the skill
Rule ReturnWithFoe;    // takes along a foe beside it that has a skill, and removes that skill
Rule ReturnFromFoe;    // if a foe beside it would win
Rule ReturnByBeating;  // after it has beaten a unit
Rule ReturnWithSpell;  // removes a spell in reach that is of another element

// To another cell
Rule MoveOntoBeaten;        // to the cell of the first unit that it has beaten
Rule MoveAway;              // if a foe beside it would win
Rule PushFoe, SwapWithFoe;  // moves a foe that would win: to a free cell, or to its own

// A copy of itself, without the skill
Rule CopyNextToSpell, CopyNextToUnit, CopyOntoBeaten;

// Destroying a foe
Rule ShootWhenAlone, ShootAsWreck, StrikeBack;

// In a fight
Rule DoubleCorners;  // for one pass, against foes of the element that it could not beat otherwise
Rule RageAtFoe;      // if its only neighbour is a foe that it can't beat: the facing corner is the amount
Rule HealByBeating;  // heals its side when it beats a unit of the element

// After a ritual of three phases
Rule CastFlames, CastFreeze, CastDrain, CastLikeness;

// Growing by the amount, once
Rule GrowByWeapon, GrowBySpell;  // when either side plays one
Rule GrowByLoss, GrowByKill;     // when a unit of its side, of the other side falls

}  // namespace battle
