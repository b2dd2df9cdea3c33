// What the hero sets off by where he stands: notes, which tell the order of elements, and triggers.
#pragma once

#include "battle/dungeon/rooms/dungeon_properties.h"

namespace battle {

class Room;

class DungeonKey {
 public:
  DungeonKey(Room& room, const RoomObject& note);

  void Check();    // shows the note if the hero stands on it
  void Execute();  // its punishment: traps run one more cycle

 private:
  Room& room_;
  const DungeonProperties properties_;
};

class DungeonTrigger {
 public:
  DungeonTrigger(Room& room, const RoomObject& trigger);

  void Check();  // fires if the hero stands in its zone, once a turn

 private:
  Room& room_;
  const DungeonProperties properties_;
};

}  // namespace battle
