#include "battle/dungeon/rooms/scenery.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/dungeon_light.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

namespace {

// Kinds of tiles, which the map distinguishes by the names of their pictures

constexpr const char* rock = "floor_rock";
bool isRock(const RoomObject& tile) { return tile.name == rock; }  // surrounds the room
bool isOfFloor(const RoomObject& tile) { return tile.name.starts_with("floor_"); }
bool isTrack(const RoomObject& tile) { return tile.name.starts_with("track_"); }  // on which a trap moves
bool isHollow(const RoomObject& tile) { return tile.name.find("hollow") != std::string::npos; }  // a dent
// Whether units can walk there
bool isRoomFloor(const RoomObject& tile) {
  const bool isWall = tile.name == "floor_wall";
  return isOfFloor(tile) && !isRock(tile) && !isWall;
}

// The grate that turns in a vent
class CellVent : public Entity {
 public:
  CellVent(Game& game, runtime::Point at) : Entity(game, at.x - 1, at.y - 2) {
    make<runtime::Image>(game.texture("tile_08_ventb")).center();
    setUpdatable(true);
  }
  void Update(double seconds) override { rotation += seconds; }
};

// The upper left corner of a tile's picture, relative to the tile's point
runtime::Point cornerOf(int type, double width, double height) {
  constexpr int standing = 0, toTheLeft = 1, toTheRight = 2, exit = 97;
  constexpr int alsoToTheRight = 4;  // maps may use either number
  switch (type) {
    case standing:
      return {-width / 2, Game::MORV_SIZE / 2.0 - height};  // the picture's lower edge is that of the cell
    case toTheLeft:
      return {-width, -height};
    case toTheRight:
    case alsoToTheRight:
      return {0, -height};
    case exit:
      return {4 - width / 2, -height / 4 - 26};  // pixels, tuned to the pictures of exits
    default:
      return {-width / 2, -height / 2};  // centred
  }
}

runtime::Image& AddFloor(Game& game, const runtime::TexturePtr& picture, runtime::Point at) {
  auto& image = game.scene.groundContainer->make<runtime::Image>(picture).center();
  image.setPosition(at);
  return image;
}

// Kerbs. Each ground tile has a kerb of eight pieces: four sides and four corners.

// Whether this piece of the tile's kerb is drawn: not where another ground tile adjoins. Column -1 is to the
// left of the tile, and row -1 above it. `grounds` are the places of all ground tiles.
bool hasKerbPiece(const std::vector<runtime::Point>& grounds, runtime::Point tile, int column, int row) {
  const auto isGround = [&](int neighbourColumn, int neighbourRow) {
    constexpr double size = Game::MORV_SIZE;
    const runtime::Point offset{neighbourColumn * size, neighbourRow * size};
    return runtime::holds(grounds, tile + offset);
  };
  if (isGround(column, row)) return false;
  const bool isCorner = column != 0 && row != 0;
  if (!isCorner) return true;
  // A corner is only drawn between two sides that are drawn, too.
  return !isGround(column, 0) && !isGround(0, row);
}

// Draws one piece of a tile's kerb. Column -1 is to the left of the tile, 0 above or below it, and 1 to the
// right. Rows are counted in the same way.
void AddKerbPiece(Game& game, const runtime::Texture& kerb, runtime::Point tile, int column, int row) {
  // The kerb's picture is cut into three columns and three rows. The middle ones are as wide as the tile.
  constexpr double size = Game::MORV_SIZE;
  const double border = (kerb.width() - size) / 2;
  // Columns and rows have the same measures, since the picture is a square.
  const double starts[] = {0, border, border + size};
  const double lengths[] = {border, size, border};
  const runtime::Rectangle piece{starts[column + 1], starts[row + 1], lengths[column + 1], lengths[row + 1]};
  const auto picture = std::make_shared<runtime::Texture>(kerb, piece);

  const double distance = (size + border) / 2;  // from the tile's centre to the piece's centre
  const runtime::Point offset{column * distance, row * distance};
  AddFloor(game, picture, tile + offset);
}

// Draws the kerb around a ground tile, in up to eight pieces.
void AddKerb(Game& game, const runtime::TexturePtr& kerb, const std::vector<runtime::Point>& grounds,
             runtime::Point tile) {
  if (!kerb) return;  // the picture is missing
  for (const int column : {-1, 0, 1}) {
    for (const int row : {-1, 0, 1}) {
      if (hasKerbPiece(grounds, tile, column, row)) AddKerbPiece(game, *kerb, tile, column, row);
    }
  }
}

// Covers a large area around the origin with rock.
void AddBareRock(Game& game) {
  constexpr int columnsPerSide = 15, rowsPerSide = 6, cellSize = Game::MORV_SIZE;
  // The rock is aligned with the room's cells. `middle` is the place nearest to the origin where one could
  // be.
  const CardCell& cell = *game.scene.unitCells.at(0);
  const runtime::Point middle{std::remainder(cell.x, cellSize), std::remainder(cell.y, cellSize)};
  for (int column = -columnsPerSide; column <= columnsPerSide; ++column) {
    for (int row = -rowsPerSide; row <= rowsPerSide; ++row) {
      const runtime::Point offset{double(column * cellSize), double(row * cellSize)};
      AddFloor(game, game.texture(rock), middle + offset);
    }
  }
}

// Whether a door or another object is on this floor tile
bool hasObject(const Game& game, const RoomObject& floor) {
  for (const RoomObject& object : game.grid.roomObjects) {
    const bool isHere = object.x == floor.x && object.y == floor.y;
    if (isHere && !isOfFloor(object)) return true;
  }
  return false;
}

// Adds what rises from some tiles, such as smoke, and what belongs to it.
void AddVapour(Game& game, const RoomObject& tile) {
  Scene& scene = game.scene;
  const runtime::Point place{double(tile.x), double(tile.y)};
  if (tile.name == "tile_07_well") {
    Emit(game, "wellMist", place, 0xBBD1ED);
  } else if (tile.name == "tile_08_vent") {
    Emit(game, "ventSmoke", place, 0xA1987E);
    scene.Add(game.make<CellVent>(place), scene.cellsContainer);
  } else if (tile.name == "tile_09_kettle") {
    constexpr runtime::Rgb flameColor = 0x7AFFCE;
    constexpr runtime::Point flameOffset{0, -80}, glowOffset{0, -70};
    Emit(game, "kettleFlame", place + flameOffset, flameColor);
    auto& glow = scene.cellsContainer->make<runtime::Image>(game.texture("ele_glow")).center();
    glow.setPosition(place + glowOffset);
    glow.setScale(3);
    glow.tint = flameColor;
    glow.blendMode = runtime::BlendMode::screen;
  }
}

// Adds a bit of dust with a random place, size and colour.
void AddDustOnFloor(Game& game) {
  constexpr int farthest = 2500;  // pixels from the origin, on each axis
  RandomNumbers& random = game.random;
  auto& dust = game.scene.groundContainer->make<runtime::Image>(game.texture("dung_dust")).center();
  const bool isLarge = random.between(0, 1) >= 2.0 / 3;
  const double scale = isLarge ? 5 : 4;
  dust.x = random.wholeBetween(-farthest, farthest);
  dust.y = random.wholeBetween(-farthest, farthest);
  dust.scaleX = scale * random.RandomSign();  // a negative scale mirrors the picture
  dust.scaleY = scale * random.RandomSign();
  dust.alpha = random.between(0.1, 0.2);
  const double share = random.between(0, 1);
  dust.tint = runtime::mix(0x5C6150, 0x505A61, share);
}

}  // namespace

void Emit(Game& game, const char* preset, runtime::Point at, runtime::Rgb color) {
  const EffectHandle emitter = EmitParticles(game, preset, *game.scene.CONTAINER_EFFECTS, at);
  if (emitter.running()) emitter.get()->color = runtime::Color(color);
}

std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile) {
  auto holder = std::make_shared<runtime::Container>();
  auto& image = holder->make<runtime::Image>(game.texture(tile.name));
  image.setPosition(cornerOf(tile.type, image.width(), image.height()));
  holder->setPosition({double(tile.x), double(tile.y)});
  holder->scaleX = tile.scaleX;
  holder->scaleY = tile.scaleY;
  holder->rotation = tile.rotation * FMath::RAD;
  if (isHollow(tile)) {
    holder->setScale(2);  // its picture has half the size; the map's scale is ignored
    holder->alpha = 0.5;  // the floor shows through
  }
  return holder;
}

void AddTile(Game& game, const RoomObject& tile) {
  if (isRock(tile)) return;  // already drawn by AddRockAndKerbs, under the kerbs
  Scene& scene = game.scene;
  const bool isGround = isOfFloor(tile) || isTrack(tile);
  runtime::Container* layer = isGround ? scene.groundContainer : scene.cellsContainer;
  layer->addChild(DrawTile(game, tile));

  const bool hasLight = !tile.light.empty();
  if (hasLight) scene.Add(game.make<DungeonLight>(tile), scene.containerLights);
  AddVapour(game, tile);
}

void AddRockAndKerbs(Game& game) {
  AddBareRock(game);

  // Rock under doors and other objects gets a stone tile, and a kerb like the room's floor.
  std::vector<runtime::Point> tilesWithKerb, stoneTiles;
  for (const RoomObject& tile : game.grid.roomObjects) {
    const runtime::Point place{double(tile.x), double(tile.y)};
    if (isRoomFloor(tile)) {
      tilesWithKerb.push_back(place);
    } else if (isRock(tile) && hasObject(game, tile)) {
      tilesWithKerb.push_back(place);
      stoneTiles.push_back(place);
    }
  }

  // All shadows are drawn first, so that they are behind all kerbs.
  for (const char* picture : {"kerb_shadow", "kerb"}) {
    for (const runtime::Point tile : tilesWithKerb) {
      AddKerb(game, game.texture(picture), tilesWithKerb, tile);
    }
  }
  for (const runtime::Point place : stoneTiles) {
    runtime::Image& stone = AddFloor(game, game.texture("floor_stone"), place);
    stone.tint = 0x8A8A96;
  }
}

void AddGlow(Game& game, const runtime::Rectangle& room) {
  constexpr double reach = 1.5;
  auto& glow = game.scene.groundContainer->make<runtime::Image>(game.texture("light_glow")).center();
  glow.setPosition(room.center());
  glow.setWidth(reach * room.width);
  glow.setHeight(reach * room.height);
  glow.tint = 0xFFD9A0;
  glow.alpha = 0.14;
  glow.blendMode = runtime::BlendMode::add;
}

void AddDust(Game& game) {
  constexpr int count = 100;
  for (int i = 0; i < count; ++i) AddDustOnFloor(game);
  for (const char* dustInAir : {"dungeonDust", "dungeonMotes"}) Emit(game, dustInAir, /*at=*/{});
}

}  // namespace battle
