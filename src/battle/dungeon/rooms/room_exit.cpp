#include "battle/dungeon/rooms/room_exit.h"

#include <cmath>

#include "battle/board/grid.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/game.h"

namespace battle {

RoomExit::RoomExit(Game& game, const RoomObject& tile) : Entity(game, tile.x, tile.y) {
  const std::shared_ptr<runtime::DisplayObject> openDoor = DrawTile(game, tile);
  addChild(openDoor);
  openDoor->setPosition({});  // the exit itself is at the tile's position
  visible = false;            // until the room is cleared
}

bool RoomExit::HitTest(int mx, int my) const {
  const runtime::Point point = globalToLocal({double(mx), double(my)});
  constexpr double halfCell = Game::MORV_SIZE / 2.0;
  return std::abs(point.x) <= halfCell && std::abs(point.y) <= halfCell;
}

}  // namespace battle
