// What each of the twenty bosses does whenever he strikes, one row each.
#pragma once

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

struct BossSkill {
  const char* boss;  // the third part of his card's id
  int exempt;        // the class of hero that it can't harm
  void (*prepare)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero);  // before his blow, if anything
  // Strikes in his own way. False: this time he doesn't.
  bool (*attack)(CardObjectUnitDungeon& boss, CardObjectUnitDungeon& hero, const Done& done) = nullptr;
  bool wounds = true;  // as all assassins do
};

// Ends with one blow at the hero; `done` begins the hero's phase.
void BossAttack(CardObjectUnitDungeon& boss, const Done& done);

}  // namespace battle
