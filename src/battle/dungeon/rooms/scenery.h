// What a room looks like: floor, tiles, lights and what moves on them. No rule lies here.
#pragma once

#include <memory>

namespace runtime {
class DisplayObject;
}

namespace battle {

class Game;
struct RoomObject;

void AddFloor(Game& game);                         // beneath the whole room, and what drifts over it
void AddTile(Game& game, const RoomObject& tile);  // with its light
std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game,
                                                 const RoomObject& tile);  // its picture, in its place

}  // namespace battle
