// What a room looks like: floor, tiles, lights and what moves on them. There are no rules here.
#pragma once

#include <memory>

#include "runtime/geometry.h"

namespace runtime {
class DisplayObject;
}

namespace battle {

class Game;
struct RoomObject;

void AddTile(Game& game, const RoomObject& tile);  // with its light, and its smoke or flame
void AddRock(Game& game);  // as far as a wide display reaches, with a kerb around the room
void AddGlow(Game& game, const runtime::Rectangle& room);
void AddDust(Game& game);  // over the whole floor, and in the air

// A tile's picture, in its place
std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile);

}  // namespace battle
