// The chests of a room, which are opened by triggers.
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

// A chest that disappears when the player taps it while the hero is beside it. No room has one yet.
class CardObjectChestDungeon : public Entity {
 public:
  CardObjectChestDungeon(Game& game, const CardCell& cell);
  void Added() override;
  void Removed() override;

 private:
  EffectHandle glint_;
};

}  // namespace battle
