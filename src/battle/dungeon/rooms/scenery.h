// Draws a room: its floor, tiles and lights, and animations such as smoke. Contains no rules of the game.
#pragma once

#include <memory>

#include "runtime/color.h"
#include "runtime/geometry.h"

namespace runtime {
class DisplayObject;
}

namespace battle {

class Game;
struct RoomObject;

void AddTile(Game& game, const RoomObject& tile);  // draws a tile, and adds its light, smoke or flame
// Draws a kerb around the room, and rock beyond it, as far as the widest displays show.
void AddRockAndKerbs(Game& game);
void AddGlow(Game& game, const runtime::Rectangle& room);  // a faint light over the room's floor
void AddDust(Game& game);                                  // adds dust to the floor and the air

// Starts an emitter of particles, such as smoke or sparks.
void Emit(Game& game, const char* preset, runtime::Point at, runtime::Rgb color = 0xFFFFFF);

// Returns a tile's picture, already at its position.
std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile);

}  // namespace battle
