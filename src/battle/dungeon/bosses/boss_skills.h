// What each of the twenty bosses does with his turn, one row each.
#pragma once

#include <span>

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

struct BossSkill {
  const char* boss;  // the third part of his card's id
  // Ends with one blow at the hero; `done` begins the hero's phase.
  void (*act)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero, const Done& done);
};
std::span<const BossSkill> bossSkills();

void BossAttack(CardObjectUnitDungeon& boss, const Done& done);

}  // namespace battle
