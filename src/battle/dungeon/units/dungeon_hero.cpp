#include "battle/dungeon/units/dungeon_hero.h"

#include <algorithm>

#include "battle/dungeon/mode_dungeon.h"

namespace battle {

DungeonHero::DungeonHero(Game& game, Room& room, const DungeonStat& stat, int heroClass, CardCell& cell)
    : CardObjectUnitDungeon(game, room, *game.cards.find(stat.onlyCard()), stat, heroClass, /*team=*/0,
                            cell) {}

// Heals the hero once, after a skill has set `regen` and `regenCap`.
void DungeonHero::Phase() {
  const bool isRegenerating = regen != 0;
  if (!isRegenerating) return;
  const int fullHealth = stat.health();
  const int amount = static_cast<int>(fullHealth * regen);
  const int limit = static_cast<int>(fullHealth * regenCap);
  const bool isUnlimited = limit == 0;
  regen = 0;
  if (isUnlimited) {
    IncreaseHP(amount);
  } else if (health < limit) {
    const int amountToLimit = limit - health;
    IncreaseHP(std::min(amount, amountToLimit));
  }
}

void DungeonHero::RestoreUsualValues() {
  block = stat.block;
  crit = stat.crit;
  evasion = stat.evasion;
  speed = stat.speed;
  isIgnoreCollision = false;
  regen = regenCap = 0;
  if (isHidden_) Hide(false);
  HighlightBorder(false);
}

void DungeonHero::Hide(bool on) {
  isHidden_ = on;
  if (face) {
    const double alpha = on ? 0.25 : 1;
    face->frame().alpha = alpha;
    face->portrait().alpha = alpha;
  }
  if (!on) {
    stealthEffect_.end();
  } else if (!stealthEffect_.running()) {
    stealthEffect_ = EffectDungeonStealth(*this);
  }
}

void DungeonHero::SetWeaponEnchant(int numWeapons) {
  if (look_ && numWeapons > 0) look_->ShowWeapons(numWeapons);
}

void DungeonHero::FlashWeapons() {
  if (look_) look_->FlashWeapons();
}

void DungeonHero::Die() {
  CardObjectUnitDungeon::Die();
  regen = regenCap = 0;
  LeaveCell();
  room.mode.KillPlayer();
}

}  // namespace battle
