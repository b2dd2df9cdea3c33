// The rules of the skilled units, and what the table of the cards tells them.
#pragma once

#include <memory>

#include "battle/skills/skill.h"

namespace battle {

using Rule = std::unique_ptr<Skill>(CardObjectUnit& owner, const SkillRow& row);

// Whom a rule leaves alone. It differs from card to card, so every row says it.
enum PassedOver : unsigned {
  NOBODY = 0,
  IMMUNE = 1,
  FROZEN = 2,  // these three by marker word
  GHOST = 4,
  ANTIMAGIC = 8,
  BEATEN = 16,    // attacked or destroyed
  LEAVING = 32,   // about to leave the board
  HARMLESS = 64,  // can't attack
  MEKKA = 128,
  MINOTAUR = 256,
  RAGING = 512,  // an ogre or a golem that still has its skill
  HYPNOTIST = 1024,
  RIVAL = 2048  // can still use the same rule
};

// What a card tells its rule. {"c_red_goblin", ShiftElement, U_SETUP, "fire", +1, FROZEN}: when a goblin
// comes, all units of fire gain 1 on each corner, but for frozen ones.
struct SkillRow {
  const char* card;
  Rule* rule;  // none: the skill does nothing, but its card has one
  Skill::Condition acts;
  const char* element;
  int amount;
  unsigned passesOver;
};

// Against the foes beside it, once
Rule TurnCorner;     // one would win: its own strongest corner, which the amount names, turns to face it
Rule GrowAmongFoes;  // two or more: all its corners grow by the amount, for one pass
Rule TakeOverFoe;    // one of the element that has a corner of 0 changes sides
Rule
    GuardCorner;  // one of the element would win or tie: the corner that faces it is the amount, for one pass

// Whole elements
Rule ShiftElement;  // every unit of the element, once
Rule ShiftOthers;   // every unit of another element, once

// Once, on arrival. Spells are those in reach. What grows does so by the amount for each that it counts on
// the whole board: three units there are +9 for GrowByUnits with +3.
Rule IgnoreSpells, DispelSpells, DevourSpells, RecastSpells;
Rule GrowByUnits, GrowByRoom;        // cells with a unit, cells without
Rule GrowBySpells, GrowBySpellRoom;  // the same for spells
Rule EarnCoins, EarnCatalyst, EarnDiamond, EarnScroll;
Rule Idle;  // only its mark goes

// When beaten
Rule TradeWithVictor;                         // each goes to the other's hand
Rule ShieldFriends, FreezeFoes, LeaveStench;  // around the cell of the first pass
Rule HauntCell;                               // stays as a ghost
Rule SplitInTwo;                              // leaves copies nearby
Rule Reborn;  // comes back on a free cell; the one where it fell becomes of its element

// Back to the hand, without the skill
Rule ReturnWithFoe;    // takes along a foe beside it that has a skill, which that one loses
Rule ReturnFromFoe;    // when a foe beside it would win
Rule ReturnByBeating;  // when it has beaten anybody
Rule ReturnWithSpell;  // ends a spell in reach that is of another element

// To another cell
Rule MoveOntoBeaten;        // where the first unit stood that it has beaten
Rule MoveAway;              // when foes beside it would win
Rule PushFoe, SwapWithFoe;  // one beside it that would win: to a free cell, or to its own

// A copy of itself, without the skill
Rule CopyNextToSpell, CopyNextToUnit, CopyOntoBeaten;

// Destroying a foe
Rule ShootWhenAlone, ShootAsWreck, StrikeBack;

// In a clash
Rule DoubleCorners;  // for one pass, towards foes of the element that only this beats
Rule RageAtFoe;      // with one strong foe alone beside it: the corner that faces him is the amount
Rule HealByBeating;  // units of the element

// After a ritual of three phases
Rule CastFlames, CastFreeze, CastDrain, CastLikeness;

// Growing by the amount, once
Rule GrowByWeapon, GrowBySpell;  // when either side plays one
Rule GrowByLoss, GrowByKill;     // when a unit falls

}  // namespace battle
