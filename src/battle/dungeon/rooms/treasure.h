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
  bool isOpen() const { return isOpen_; }

  void Added() override;

 private:
  runtime::Container& AddTwoHalves(const char* picture, double height);
  void DropItems();
  void DropItem();

  Room& room_;
  bool isOpen_ = false;
  runtime::Container* lid_ = nullptr;  // removed when the chest is opened
  EffectHandle sparkle_;
  std::vector<CardCell*> dropCells_;  // cells around the chest where no item has dropped yet
};

}  // namespace battle
