// The rules that units' skills follow, and the parameters that each card passes to its rule.
#pragma once

#include <memory>

#include "battle/skills/skill.h"

namespace battle {

using Rule = std::unique_ptr<Skill>(CardObjectUnit& owner, const SkillRow& row);

// Kinds of units that a rule ignores. They differ from card to card, so every row lists them.
enum PassedOver : unsigned {
  NOBODY = 0,
  IMMUNE = 1,
  FROZEN = 2,  // FROZEN, GHOST, ANTIMAGIC: has the marker of that name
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

// The parameters that a card passes to its rule. {"c_red_goblin", ShiftElement, U_SETUP, "fire", +1, FROZEN}:
// when a goblin arrives, all units of fire except frozen ones gain 1 on each corner.
struct SkillRow {
  const char* card;
  Rule* rule;  // null: the card has a skill that does nothing
  Skill::Condition acts;
  const char* element;
  int amount;
  unsigned passesOver;
};

// Rules for foes beside the unit. Each acts once.
Rule TurnCorner;  // swaps the facing corner with the strongest one (index: the amount) if that saves the unit
Rule GrowAmongFoes;  // if there are two or more foes: raises all its corners by the amount for one pass
Rule TakeOverFoe;    // makes a foe of the element change sides if one of its corners is 0
Rule GuardCorner;  // if a foe of the element wouldn't lose: sets the facing corner to the amount for one pass

// Rules for all units of an element
Rule ShiftElement;  // changes the corners of every unit of the element, once
Rule ShiftOthers;   // changes the corners of every unit that isn't of the element, once

// Rules that act once, on arrival. The first four concern the spells within reach. The next four raise all
// corners by the amount for each cell that they count on the whole board: with three units there, GrowByUnits
// with +3 adds 9.
Rule IgnoreSpells, DispelSpells, DevourSpells, RecastSpells;
Rule GrowByUnits, GrowByRoom;        // count cells with a unit, cells without one
Rule GrowBySpells, GrowBySpellRoom;  // count support cells with a spell, without one
Rule EarnCoins, EarnCatalyst, EarnDiamond, EarnScroll;
Rule Idle;  // only removes the mark of a skilled unit

// Rules for a unit that is beaten
Rule TradeWithVictor;  // the unit and the one that beat it each go to the other side's hand
Rule ShieldFriends, FreezeFoes, LeaveStench;  // act on the cells around where it was in its first pass
Rule HauntCell;                               // stays on its cell as a ghost
Rule SplitInTwo;                              // leaves copies nearby
Rule Reborn;  // returns on a free cell; its old cell changes to the rule's element

// The unit returns to its hand, without the skill
Rule ReturnWithFoe;    // if a foe beside it has a skill: the foe loses it and returns to its hand, too
Rule ReturnFromFoe;    // if a foe beside it would win
Rule ReturnByBeating;  // after it has beaten a unit
Rule ReturnWithSpell;  // if a spell of another element is within reach, which is removed

// Moving to another cell
Rule MoveOntoBeaten;        // to the cell of the first unit that it has beaten
Rule MoveAway;              // if a foe beside it would win
Rule PushFoe, SwapWithFoe;  // move a foe that would win to a free cell, or swap cells with it

// The unit copies itself once, without the skill: near a spell of the element that reaches it; near itself if
// it has a neighbour; onto the cell of a unit that it has beaten
Rule CopyNextToSpell, CopyNextToUnit, CopyOntoBeaten;

// Destroying a foe: a random one if the unit has no neighbours; a random one three phases after the unit was
// beaten; the unit that beat it
Rule ShootWhenAlone, ShootAsWreck, StrikeBack;

// In a fight
Rule DoubleCorners;  // for one pass, against foes of the element that it couldn't beat otherwise
Rule RageAtFoe;  // if its only neighbour is a foe that it can't beat: sets the facing corner to the amount
Rule HealByBeating;  // heals its side when it beats a unit of the element

// After a ritual of three phases: casts up to four flames around the unit; freezes a foe; drains the corners
// of a foe; turns into a copy of a foe
Rule CastFlames, CastFreeze, CastDrain, CastLikeness;

// All corners grow by the amount, once
Rule GrowByWeapon, GrowBySpell;  // when either side plays one
Rule GrowByLoss, GrowByKill;     // when a unit falls: one of its own side, one of the other side

}  // namespace battle
