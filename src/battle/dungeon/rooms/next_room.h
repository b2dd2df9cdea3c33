// Chooses the rooms of a run: those of the boss and of the treasure have maps of their own, the others are
// random.
#pragma once

#include <memory>

#include "battle/dungeon/rooms/room.h"

namespace battle {

// Creates the room with the mode's current number. Throws std::runtime_error if no map has an entry on this
// side.
std::unique_ptr<Room> MakeNextRoom(ModeDungeon& mode, Side enteredBy);

}  // namespace battle
