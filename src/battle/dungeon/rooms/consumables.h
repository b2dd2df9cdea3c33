// Potions and weapons on the floor of a room. The hero takes them by stepping on them: potions heal, and
// weapons make attacks stronger.
#pragma once

#include <vector>

#include "battle/effects/effect_base.h"

namespace battle {

class CardCell;
class Room;

// The picture of a potion or a weapon
class EffectDungeonConsumable : public EffectBase {
 public:
  using EffectBase::EffectBase;
  bool isHeal = true;  // a potion, not a weapon

 protected:
  void CreatePictures() override;
  void Start() override;
};

class Consumables {
 public:
  explicit Consumables(Room& room) : room_(room) {}

  void AddPotion(runtime::Point at) { Add(at, /*isHeal=*/true); }
  void AddWeapon(runtime::Point at) { Add(at, /*isHeal=*/false); }
  // Called when an enemy has died. In half of all cases, drops nothing.
  void DropRandomItem(runtime::Point at);
  void TakeAllOn(const CardCell* cell);  // called when the hero has reached this cell

  const std::vector<EffectDungeonConsumable*>& items() const { return items_; }

 private:
  void Add(runtime::Point at, bool isHeal);
  void Take(EffectDungeonConsumable& item);

  Room& room_;
  std::vector<EffectDungeonConsumable*> items_;
  int weaponsDropped_ = 0;  // by enemies
};

}  // namespace battle
