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

struct SkillRow {
  const char* card;
  Rule* rule;  // none: the skill does nothing, but its card has one
  Skill::Condition acts;
  const char* element;
  int amount;
  unsigned passesOver;
};

// Against the foes beside it, once
Rule TurnCorner;     // the corner that the amount names, for good, towards one that would win
Rule GrowAmongFoes;  // all corners by the amount for one pass, if there are two or more
Rule TakeOverFoe;    // one of the element that has a corner of 0
Rule GuardCorner;    // for one pass the amount, towards one of the element that it can't beat

// Whole elements
Rule ShiftElement;  // every unit of the element, once
Rule ShiftOthers;   // every unit of another element, once

// Once, on arrival. Spells are those in reach; growth counts the whole board and adds the amount for each.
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
Rule Reborn;                                  // comes back elsewhere; the old cell takes on the element

// Back to the hand, without the skill
Rule ReturnWithFoe;    // one beside it that has a skill, and loses it
Rule ReturnFromFoe;    // one beside it that would win
Rule ReturnByBeating;  // anybody
Rule ReturnWithSpell;  // one in reach of another element, which ends

// To another cell
Rule MoveOntoBeaten;        // that of the first unit that it has destroyed
Rule MoveAway;              // from foes that would win
Rule PushFoe, SwapWithFoe;  // that would win

// A copy of itself, without the skill
Rule CopyNextToSpell, CopyNextToUnit, CopyOntoBeaten;

// Destroying a foe
Rule ShootWhenAlone, ShootAsWreck, StrikeBack;

// In a clash
Rule DoubleCorners;  // for one pass, towards foes of the element that only this beats
Rule RageAtFoe;      // the corner towards a strong foe, alone beside it, is the amount
Rule HealByBeating;  // units of the element

// After a ritual of three phases
Rule CastFlames, CastFreeze, CastDrain, CastLikeness;

// Growing by the amount, once
Rule GrowByWeapon, GrowBySpell;  // when either side plays one
Rule GrowByLoss, GrowByKill;     // when a unit falls

}  // namespace battle
