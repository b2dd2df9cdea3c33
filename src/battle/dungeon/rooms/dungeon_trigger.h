// A part of the floor that changes other objects when the hero stands on it. For example, it opens a chest.
#pragma once

#include <string>
#include <vector>

#include "battle/dungeon/rooms/dungeon_properties.h"
#include "runtime/geometry.h"

namespace battle {

class DungeonTreasure;
class Room;

class DungeonTrigger {
 public:
  DungeonTrigger(Room& room, const RoomObject& trigger);

  // Changes the trigger's objects if the hero is in its zone, at most once a turn.
  void Check();

 private:
  bool isHeroInZone() const;
  void Fire();
  void ChangeChest(DungeonTreasure& chest);

  Room& room_;
  const DungeonProperties properties_;
  const runtime::Rectangle zone_;
  const std::vector<std::string> actions_;  // what the trigger does to chests, such as "Open"
  bool isActived_;
  int lastFiredTurn_ = -1;  // -1: it hasn't fired yet
};

}  // namespace battle
