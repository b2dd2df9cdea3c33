#include "battle/dungeon/rooms/notes.h"

namespace battle {

DungeonKey::DungeonKey(Room& room, const RoomObject& note) : room_(room), properties_(note) {}
void DungeonKey::Check() {}
void DungeonKey::Execute() {}

DungeonTrigger::DungeonTrigger(Room& room, const RoomObject& trigger) : room_(room), properties_(trigger) {}
void DungeonTrigger::Check() {}

}  // namespace battle
