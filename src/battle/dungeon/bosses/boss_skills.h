// The skills that the twenty dungeon bosses use when they attack.
#pragma once

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

struct BossSkill {
  const char* boss;  // the last word of the boss's card id, such as "cobra" in "c_green_cobra"
  int immuneClass;   // the class of heroes that is immune to the skill
  // Called before the boss attacks. May be null.
  void (*prepare)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero);
  // Called instead of the ordinary attack, unless it is null. Returns false if the boss should attack as
  // usual this time.
  bool (*attack)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero, const Done& done) = nullptr;
  // False if the boss's hits never cause bleeding, even if the boss belongs to the class of assassins.
  bool causesBleeding = true;
};

// Uses the boss's skill and hits the hero once; `done` begins the hero's phase.
void BossAttack(CardObjectUnitDungeon& boss, const Done& done);

}  // namespace battle
