#include "battle/dungeon/rooms/scenery.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/checked_reader.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr const char* rock = "floor_rock";  // the floor around all other tiles

// Mist, smoke or a flame that rises from a tile
struct Vapour {
  const char* tile;
  const char* preset;  // name of an emitter preset
  runtime::Rgb color;
  double height;
};
// clang-format off
constexpr Vapour vapours[] = {
    // tile            preset         color     height
    {"tile_07_well",   "wellMist",    0xBBD1ED, 0},
    {"tile_08_vent",   "ventSmoke",   0xA1987E, 0},
    {"tile_09_kettle", "kettleFlame", 0x7AFFCE, 80},
};
// clang-format on

void Emit(Game& game, const char* preset, runtime::Point at, runtime::Rgb color = 0xFFFFFF) {
  const EffectHandle emitter = EmitParticles(game, preset, *game.scene.CONTAINER_EFFECTS, at);
  if (emitter.running()) emitter.get()->color = runtime::Color(color);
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

class DungeonLight : public Entity {
 public:
  DungeonLight(Game& game, const RoomObject& tile) : Entity(game) {
    enum { X, Y, INTENSITY, COLOR, RADIUS, FLICKER, FLARE, GLOW, FIELDS };
    const CheckedReader reader(tile.source);
    const auto fields = runtime::split(tile.light, ",");
    if (fields.size() != FIELDS) reader.fail("light", "has not 8 fields");
    const auto number = [&](const std::string& text) { return reader.number("light", text); };
    const auto share = [&](const std::string& text) { return std::clamp(number(text), 0.0, 1.0); };
    setPosition({number(fields[X]), number(fields[Y])});
    intensity_ = strength_ = number(fields[INTENSITY]);
    bound_ = lowBound();
    const double radius = number(fields[RADIUS]);
    setUpdatable(fields[FLICKER] == "true");

    const std::string& color = fields[COLOR];
    const auto parts = runtime::split(color.substr(1, std::max<std::size_t>(color.size(), 2) - 2), ":");
    if (parts.size() != 3) reader.fail("light", "has no colour");
    const double red = share(parts[0]), green = share(parts[1]), blue = share(parts[2]);
    const runtime::Rgb tint = FMath::RGB2HEX(red * 255, green * 255, blue * 255);
    const auto add = [&](const char* picture, double size) {
      auto& image = make<runtime::Image>(game.texture(picture)).center();
      image.setWidth(size * radius);
      image.setHeight(size * radius);
      image.tint = tint;
      return &image;
    };
    if (fields[FLARE] == "true") flare_ = add("light_flare", Game::MORV_SIZE);
    if (fields[GLOW] == "true") glow_ = add("light_glow", 2 * Game::MORV_SIZE);
    Shine();

    if (tile.name == "tile_05_crytall" || tile.name == "tile_06_crytall") return;
    const bool isFire = red == 1 && green == 0.2 && blue == 0.2;
    Emit(game, isFire ? "fireLightSparks" : "lightSparks", position(), isFire ? 0xFFFFFF : tint);
    if (isFire) Emit(game, "fireLightFlames", position());
  }

  void Update(double seconds) override {
    constexpr double speed = 0.5;
    strength_ += (rises_ ? speed : -speed) * seconds;
    if (rises_ ? strength_ >= bound_ : strength_ <= bound_) {
      rises_ = !rises_;
      bound_ = rises_ ? game.random.RandomNumber(1, 0.15) * intensity_ : lowBound();
    }
    Shine();
  }

 private:
  double lowBound() { return game.random.RandomNumber(0.7, 0.5) * intensity_; }
  void Shine() {
    if (flare_) flare_->alpha = strength_;
    if (glow_) glow_->alpha = strength_ / 2;
  }

  double intensity_ = 1, strength_ = 1;
  double bound_ = 0;  // the strength at which the light starts to fade or to brighten
  bool rises_ = false;
  runtime::Image *flare_ = nullptr, *glow_ = nullptr;
};

// The upper left corner of a tile's picture, relative to the tile's point
runtime::Point cornerOf(int type, double width, double height) {
  constexpr int standing = 0, toTheLeft = 1, exit = 97;
  switch (type) {
    case standing:
      return {-width / 2, Game::MORV_SIZE / 2.0 - height};
    case toTheLeft:
      return {-width, -height};
    case 2:
    case 4:
      return {0, -height};
    case exit:
      return {4 - width / 2, -height / 4 - 26};
    default:
      return {-width / 2, -height / 2};
  }
}

// Draws the kerb around a ground tile, except on the sides and corners where another ground tile adjoins.
template <class Lay>
void AddBorder(const runtime::TexturePtr& kerb, const std::vector<runtime::Point>& grounds, runtime::Point at,
               const Lay& lay) {
  if (!kerb) return;
  constexpr double size = Game::MORV_SIZE;
  const double border = (kerb->width() - size) / 2;
  const auto isFree = [&](double right, double below) {
    return !runtime::holds(grounds, at + runtime::Point{right * size, below * size});
  };
  const auto start = [&](int side) { return side < 0 ? 0 : side == 0 ? border : border + size; };
  const auto length = [&](int side) { return side == 0 ? size : border; };
  for (const int right : {-1, 0, 1}) {
    for (const int below : {-1, 0, 1}) {
      if (!isFree(right, below) || (right && !isFree(right, 0)) || (below && !isFree(0, below))) continue;
      const runtime::Rectangle piece{start(right), start(below), length(right), length(below)};
      lay(std::make_shared<runtime::Texture>(*kerb, piece),
          at + runtime::Point{double(right), double(below)} * ((size + border) / 2));
    }
  }
}

}  // namespace

std::shared_ptr<runtime::DisplayObject> DrawTile(Game& game, const RoomObject& tile) {
  auto holder = std::make_shared<runtime::Container>();
  auto& image = holder->make<runtime::Image>(game.texture(tile.name));
  image.setPosition(cornerOf(tile.type, image.width(), image.height()));
  holder->setPosition({double(tile.x), double(tile.y)});
  holder->scaleX = tile.scaleX;
  holder->scaleY = tile.scaleY;
  holder->rotation = tile.rotation * FMath::RAD;
  if (tile.name.find("hollow") != std::string::npos) {
    holder->setScale(2);
    holder->alpha = 0.5;
  }
  return holder;
}

void AddTile(Game& game, const RoomObject& tile) {
  Scene& scene = game.scene;
  const runtime::Point at{double(tile.x), double(tile.y)};
  if (tile.name == rock) return;  // already drawn by AddRock, under the kerbs
  const bool isGround = tile.name.starts_with("floor_") || tile.name.starts_with("track_");
  (isGround ? scene.groundContainer : scene.cellsContainer)->addChild(DrawTile(game, tile));
  if (!tile.light.empty()) scene.Add(game.make<DungeonLight>(tile), scene.containerLights);

  const auto vapour = std::ranges::find(vapours, tile.name, &Vapour::tile);
  if (vapour == std::end(vapours)) return;
  Emit(game, vapour->preset, {at.x, at.y - vapour->height}, vapour->color);
  if (tile.name == "tile_08_vent") scene.Add(game.make<CellVent>(at), scene.cellsContainer);
  if (tile.name == "tile_09_kettle") {
    auto glow = std::make_shared<runtime::Image>(game.texture("ele_glow"));
    glow->center().setPosition({at.x, at.y - 70});
    glow->setScale(3);
    glow->tint = vapour->color;
    glow->blendMode = runtime::BlendMode::screen;
    scene.cellsContainer->addChild(glow);
  }
}

void AddRock(Game& game) {
  constexpr int across = 15, down = 6, size = Game::MORV_SIZE;
  const auto lay = [&](const runtime::TexturePtr& picture, runtime::Point at) -> runtime::Image& {
    auto& image = game.scene.groundContainer->make<runtime::Image>(picture).center();
    image.setPosition(at);
    return image;
  };
  const CardCell& cell = *game.scene.unitCells.at(0);
  const runtime::Point middle{std::remainder(cell.x, size), std::remainder(cell.y, size)};
  for (int col = -across; col <= across; ++col) {
    for (int row = -down; row <= down; ++row)
      lay(game.texture(rock), middle + runtime::Point{double(col * size), double(row * size)});
  }

  // Rock under doors and other objects beside the room is covered by a stone tile.
  std::vector<runtime::Point> grounds, stands;
  for (const RoomObject& tile : game.grid.roomObjects) {
    if (!tile.name.starts_with("floor_") || tile.name == "floor_wall") continue;
    const runtime::Point at{double(tile.x), double(tile.y)};
    const bool isRock = tile.name == rock;
    const bool bears = std::ranges::any_of(game.grid.roomObjects, [&](const RoomObject& thing) {
      return thing.x == tile.x && thing.y == tile.y && !thing.name.starts_with("floor_");
    });
    if (isRock && bears) stands.push_back(at);
    if (!isRock || bears) grounds.push_back(at);
  }
  for (const char* picture : {"kerb_shadow", "kerb"}) {
    for (const runtime::Point at : grounds) AddBorder(game.texture(picture), grounds, at, lay);
  }
  for (const runtime::Point at : stands) lay(game.texture("floor_stone"), at).tint = 0x8A8A96;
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
  constexpr int count = 100, reach = 2500;
  FMath& random = game.random;
  for (int i = 0; i < count; ++i) {
    auto dust = std::make_shared<runtime::Image>(game.texture("dung_dust"));
    const double size = random.RandomInt(5, 3.5);
    dust->center().setPosition(
        {double(random.RandomInt(reach, -reach)), double(random.RandomInt(reach, -reach))});
    dust->scaleX = size * random.RandomSign();
    dust->scaleY = size * random.RandomSign();
    dust->alpha = random.RandomNumber(0.2, 0.1);
    dust->tint = runtime::mix(0x5C6150, 0x505A61, random.RandomNumber(1));
    game.scene.groundContainer->addChild(dust);
  }
  for (const char* preset : {"dungeonDust", "dungeonMotes"}) Emit(game, preset, {});
  // The floor is dimmed, so that lit cells stand out.
  for (CardCell* cell : game.scene.unitCells) cell->frame->alpha = 0.6;
}

}  // namespace battle
