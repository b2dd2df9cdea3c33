// The skills that the twenty dungeon bosses use when they attack.
#pragma once

#include "battle/done.h"
#include "battle/effects.h"

namespace battle {

class DungeonEnemy;

// What the skills of some bosses remember from one attack to the next
struct BossMemory {
  EffectHandle negativeEffect;  // shows that the skill is active
  int ifritPauseStart = -1;     // the turn since which the ifrit has lit no fire; -1 before its first attack
  bool hasSentinelStolen = false;
  enum { firstLife, rising, secondLife } phoenixLife = firstLife;
};

// Uses the boss's skill and hits the hero once; `done` begins the hero's phase.
void BossAttack(DungeonEnemy& boss, const Done& done);

}  // namespace battle
