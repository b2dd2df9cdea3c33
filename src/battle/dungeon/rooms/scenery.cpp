#include "battle/dungeon/rooms/scenery.h"

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

void AddFloor(Game& game) { game.application.stage.clearColor = 0x181B20; }

void AddTile(Game& game, const RoomObject& tile) {
  game.scene.cellsContainer->addChild(DrawTile(game, tile));
}

std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile) {
  auto holder = std::make_shared<runtime::Container>();
  holder->make<runtime::Image>(game.texture(tile.name)).center();
  holder->setPosition({double(tile.x), double(tile.y)});
  return holder;
}

}  // namespace battle
