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
  BEATEN = 16,   // attacked or destroyed
  LEAVING = 32,  // about to leave the board
  HARMLESS = 64  // can't attack
};

struct SkillRow {
  const char* card;
  Rule* rule;  // none: the skill does nothing, but its card has one
  Skill::Condition acts;
  const char* element;
  int amount;
  unsigned passesOver;
};

// Whole elements
Rule ShiftElement;  // every unit of the element, once
Rule ShiftOthers;   // every unit of another element, once

}  // namespace battle
