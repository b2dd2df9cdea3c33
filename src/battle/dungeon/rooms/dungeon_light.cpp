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
  targetStrength_ = randomShare(0.5, 0.7);  // a flickering light fades first
  const double radius = number(RADIUS) * Game::MORV_SIZE;
  const bool flickers = fields[FLICKERS] == "true";
  setUpdatable(flickers);  // Update changes the strength

  const runtime::Rgb color = readColor(reader, fields[COLOR]);
  if (fields[HAS_FLARE] == "true") flare_ = &AddPicture("light_flare", radius, color);
  if (fields[HAS_GLOW] == "true") glow_ = &AddPicture("light_glow", 2 * radius, color);
  Shine();

  const bool isCrystal = tile.name == "tile_05_crytall" || tile.name == "tile_06_crytall";
  if (!isCrystal) AddSparks(color);
}

// Reads a text such as "(0.3:0.7:1)": the shares of red, green and blue.
runtime::Rgb DungeonLight::readColor(const CheckedReader& reader, const std::string& text) {
  const std::string inner = text.size() > 2 ? text.substr(1, text.size() - 2) : "";  // "0.3:0.7:1"
  const std::vector<std::string> parts = runtime::split(inner, ":");
  if (parts.size() != 3) reader.fail("light", "has no colour");
  const auto component = [&](int part) {
    const double share = reader.number("light", parts[part]);
    return 255 * std::clamp(share, 0.0, 1.0);
  };
  const double red = component(0), green = component(1), blue = component(2);
  return RGB2HEX(red, green, blue);
}

runtime::Image& DungeonLight::AddPicture(const char* picture, double size, runtime::Rgb color) {
  auto& image = make<runtime::Image>(game.texture(picture)).center();
  image.setWidth(size);
  image.setHeight(size);
  image.tint = color;
  return image;
}

void DungeonLight::AddSparks(runtime::Rgb color) {
  constexpr runtime::Rgb fireColor = 0xFF3333;  // the colour of all fires in maps, and of nothing else
  if (color == fireColor) {
    Emit(game, "fireLightSparks", position());
    Emit(game, "fireLightFlames", position());
  } else {
    Emit(game, "lightSparks", position(), color);
  }
}

// Flickering

// The strength moves towards a random target. The light first fades to 50 to 70% of its full strength, and
// then brightens to any strength. If that is below the present one, the light fades again at once, so it
// flickers irregularly.
void DungeonLight::Update(double seconds) {
  constexpr double speed = 0.5;  // per second
  if (isBrightening_) {
    strength_ += speed * seconds;
    if (strength_ >= targetStrength_) {
      isBrightening_ = false;
      targetStrength_ = randomShare(0.5, 0.7);
    }
  } else {
    strength_ -= speed * seconds;
    if (strength_ <= targetStrength_) {
      isBrightening_ = true;
      targetStrength_ = randomShare(0.15, 1);
    }
  }
  Shine();
}

// Draws a share of the full strength.
double DungeonLight::randomShare(double least, double most) {
  return game.random.between(least, most) * fullStrength_;
}

void DungeonLight::Shine() {
  if (flare_) flare_->alpha = strength_;
  if (glow_) glow_->alpha = strength_ / 2;
}

}  // namespace battle
