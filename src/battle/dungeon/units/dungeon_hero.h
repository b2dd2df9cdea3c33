// The hero whom the player leads through the dungeon.
#pragma once

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

class DungeonHero : public CardObjectUnitDungeon {
 public:
  DungeonHero(Game& game, Room& room, const DungeonStat& stat, int heroClass, CardCell& cell);

  // These values are set by skills.
  // `regen` is healed in the hero's next phase, but only until his health reaches `regenCap` (0: no limit).
  // Both are shares of the hero's usual health.
  double regen = 0, regenCap = 0;
  bool isIgnoreCollision = false;  // can walk through other units

  void RestoreUsualValues();  // ends all that a skill has changed about the hero

  void Phase();        // called when the hero's phase begins
  void Hide(bool on);  // hides the hero from all enemies, which can't act then
  bool isHidden() const { return isHidden_; }
  void SetWeaponEnchant(int numWeapons);  // shows how many weapons the hero has picked up
  void FlashWeapons();                    // shows that the hero has picked up another one

 private:
  void Die() override;

  bool isHidden_ = false;
  EffectHandle stealthEffect_;  // shown while the hero is hidden
};

}  // namespace battle
