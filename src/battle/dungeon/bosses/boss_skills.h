// The skills that the twenty dungeon bosses use when they attack.
#pragma once

#include "battle/done.h"

namespace battle {

class DungeonEnemy;

// Uses the boss's skill and hits the hero once; `done` begins the hero's phase.
void BossAttack(DungeonEnemy& boss, const Done& done);

}  // namespace battle
