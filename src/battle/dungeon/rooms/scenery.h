// Draws a room: its floor, tiles and lights, and animations such as smoke. Contains no rules of the game.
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
void AddRock(Game& game);  // covers the area that the widest displays show, and draws a kerb around the room
void AddGlow(Game& game, const runtime::Rectangle& room);
void AddDust(Game& game);  // over the whole floor, and in the air

// Returns a tile's picture, already at its position.
std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile);

}  // namespace battle
