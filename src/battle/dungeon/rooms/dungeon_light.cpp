#include "battle/dungeon/rooms/dungeon_light.h"

#include <algorithm>

#include "battle/board/grid.h"
#include "battle/checked_reader.h"
#include "battle/colors.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/game.h"
#include "runtime/text.h"

namespace battle {

DungeonLight::DungeonLight(Game& game, const RoomObject& tile) : Entity(game) {
  enum { X, Y, STRENGTH, COLOR, RADIUS, FLICKERS, HAS_FLARE, HAS_GLOW, FIELDS };
  const CheckedReader reader(tile.source);
  const std::vector<std::string> fields = runtime::split(tile.light, ",");
  if (fields.size() != FIELDS) reader.fail("light", "has not 8 fields");
  const auto number = [&](int field) { return reader.number("light", fields[field]); };
  setPosition({number(X), number(Y)});
  fullStrength_ = number(STRENGTH);
  strength_ = fullStrength_;
  targetStrength_ = randomDimStrength();  // a flickering light fades first
  const double radius = number(RADIUS) * Game::MORV_SIZE;
  const bool flickers = fields[FLICKERS] == "true";
  setUpdatable(flickers);  // Update changes the strength

  const Color color = readColor(reader, fields[COLOR]);
  const runtime::Rgb tint = RGB2HEX(color[0] * 255, color[1] * 255, color[2] * 255);
  if (fields[HAS_FLARE] == "true") flare_ = &AddPicture("light_flare", radius, tint);
  if (fields[HAS_GLOW] == "true") glow_ = &AddPicture("light_glow", 2 * radius, tint);
  Shine();

  const bool isCrystal = tile.name == "tile_05_crytall" || tile.name == "tile_06_crytall";
  if (!isCrystal) AddSparks(color, tint);
}

// Reads a text such as "(0.3:0.7:1)".
DungeonLight::Color DungeonLight::readColor(const CheckedReader& reader, const std::string& text) {
  const std::string inner = text.size() > 2 ? text.substr(1, text.size() - 2) : "";  // "0.3:0.7:1"
  const std::vector<std::string> parts = runtime::split(inner, ":");
  if (parts.size() != 3) reader.fail("light", "has no colour");
  Color color{};
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const double share = reader.number("light", parts[i]);
    color[i] = std::clamp(share, 0.0, 1.0);
  }
  return color;
}

runtime::Image& DungeonLight::AddPicture(const char* picture, double size, runtime::Rgb tint) {
  auto& image = make<runtime::Image>(game.texture(picture)).center();
  image.setWidth(size);
  image.setHeight(size);
  image.tint = tint;
  return image;
}

// `tint` is the same colour as a number.
void DungeonLight::AddSparks(const Color& color, runtime::Rgb tint) {
  constexpr Color fireColor{1.0, 0.2, 0.2};  // in maps, only fires have exactly this colour
  if (color == fireColor) {
    Emit(game, "fireLightSparks", position());
    Emit(game, "fireLightFlames", position());
  } else {
    Emit(game, "lightSparks", position(), tint);
  }
}

// Flickering

// The strength moves towards a random target, first to a dim one, then to a bright one, and so on.
void DungeonLight::Update(double seconds) {
  constexpr double speed = 0.5;  // per second
  if (isBrightening_) {
    strength_ += speed * seconds;
    if (strength_ >= targetStrength_) {
      isBrightening_ = false;
      targetStrength_ = randomDimStrength();
    }
  } else {
    strength_ -= speed * seconds;
    if (strength_ <= targetStrength_) {
      isBrightening_ = true;
      targetStrength_ = randomBrightStrength();
    }
  }
  Shine();
}

double DungeonLight::randomDimStrength() { return game.random.between(0.5, 0.7) * fullStrength_; }

double DungeonLight::randomBrightStrength() { return game.random.between(0.15, 1) * fullStrength_; }

void DungeonLight::Shine() {
  if (flare_) flare_->alpha = strength_;
  if (glow_) glow_->alpha = strength_ / 2;
}

}  // namespace battle
