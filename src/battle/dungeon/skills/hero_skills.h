// The sixteen skills of the heroes, one row each.
#pragma once

#include <array>
#include <vector>

#include "battle/done.h"
#include "battle/effects.h"

namespace battle {

class CardCell;
class DungeonEnemy;
class DungeonHero;

struct HeroSkill {
  const char* name = "";

  // Effects while the skill is armed. All except the sound and the aura are applied again in each player
  // phase and after each step of the hero.
  bool highlightsBorder = false;
  const char* sound = nullptr;  // played when the player arms it
  EffectHandle (*aura)(UnitFigure& hero) = nullptr;
  void (*arm)(DungeonHero& hero) = nullptr;
  // Called when the skill is disarmed, after the hero's usual values have been restored
  void (*disarm)(DungeonHero& hero) = nullptr;

  // Called instead of the hero's ordinary attack and walk, unless they are null. `done` starts the next
  // phase.
  void (*attack)(DungeonHero& hero, DungeonEnemy& target, const Done& done) = nullptr;
  void (*walk)(DungeonHero& hero, const std::vector<CardCell*>& way, const Done& done) = nullptr;
};

// By class of the hero. Skills 0 and 1 stay armed until the fight ends, and cost a charge in each player
// phase. Skills 2 and 3 are disarmed in the next player phase, which costs a charge even if they weren't
// used.
extern const std::array<std::array<HeroSkill, 4>, 4> heroSkills;
extern const HeroSkill Cure;  // belongs to no class; nothing arms it yet

}  // namespace battle
