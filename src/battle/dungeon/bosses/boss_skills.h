// What each of the twenty bosses does when he attacks, one row each.
#pragma once

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

struct BossSkill {
  const char* boss;  // the third part of his card's id
  int exempt;        // the class of heroes that is immune to the skill
  void (*prepare)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero);  // before attacks; may be null
  // Replaces his attack. Returns false if he attacks as usual this time.
  bool (*attack)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero, const Done& done) = nullptr;
  bool wounds = true;  // false: his hits never cause bleeding, even if he is an assassin
};

// Uses the boss's skill and hits the hero once; `done` begins the hero's phase.
void BossAttack(CardObjectUnitDungeon& boss, const Done& done);

}  // namespace battle
