// The fires that the ifrit lights around the hero. They do more damage to a hero who stays beside them.
#pragma once

namespace battle {

class CardCell;
class DungeonEnemy;
class DungeonHero;

// Lights a fire on a support cell, unless one burns there. Ordinary attacks do a quarter more damage to a
// hero beside it, except to knights. It goes out after two player phases, or when the boss dies.
void LightFire(DungeonEnemy& boss, DungeonHero& hero, CardCell& cell);

}  // namespace battle
