// Chests that are opened by triggers, items on the floor, and the prize that ends a run.
#pragma once

#include <vector>

#include "battle/dungeon/rooms/dungeon_properties.h"
#include "battle/dungeon/rooms/room.h"
#include "battle/effects/effect_base.h"

namespace battle {

class DungeonTreasure : public Entity {
 public:
  DungeonTreasure(Game& game, Room& room, const RoomObject& chest);

  const DungeonProperties properties;
  // Opens the chest, which drops two to five items or skill charges. Does nothing if the chest is hidden, or
  // blocked because the hero has stepped on a wrong element.
  void Open();
  void Hide();  // hides the chest and its sparkle
  bool isOpen() const { return !lid_; }

  void Added() override;

 private:
  runtime::Container& AddTwoHalves(const char* picture, double height);
  void DropItems();
  void DropItem();

  Room& room_;
  runtime::Container* lid_ = nullptr;  // null if the chest is open
  EffectHandle sparkle_;
  std::vector<CardCell*> dropCells_;  // cells around the chest where no item has dropped yet
};

// A potion or a weapon, on the floor until the hero steps on it.
class EffectDungeonConsumable : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Room* room = nullptr;
  bool isHeal = true;
  void Take();  // heals the hero, or makes the hero's attacks stronger

 protected:
  void CreatePictures() override;
  void Start() override;
};
// These put an item on the floor, and add it to Room::consumables.
void AddPotion(Room& room, Point at);
void AddWeapon(Room& room, Point at);

// A chest that disappears when the player taps it while the hero is beside it. No room has one yet.
class CardObjectChestDungeon : public Entity {
 public:
  CardObjectChestDungeon(Game& game, const CardCell& cell);
  void Added() override;
  void Removed() override;

 private:
  EffectHandle glint_;
};

// Adds the prize, which ends the run when the hero steps on it. `picture` is "chest_gold" or "scroll_key".
void AddPrize(Room& room, CardCell& cell, const char* picture);

}  // namespace battle
