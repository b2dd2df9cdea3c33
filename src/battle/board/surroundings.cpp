#include "battle/board/surroundings.h"

#include <algorithm>
#include <span>

#include "battle/board/scene.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/mode_traits.h"

namespace battle {

namespace {

struct AmbientEmitter {
  const char* setting;
  const char* preset;  // name of an EmitterPreset
};
// clang-format off
constexpr AmbientEmitter fixedEmitters[] = {
    {"fire", "smoke"}, {"fire", "embers"},
    {"water", "snowFog"}, {"water", "snow"},
    {"earth", "dirtyLens"}, {"earth", "leaves"},
    {"air", "wind"}, {"air", "sand"},
    {"dungeon", "dungeonNearMotes"}};
constexpr AmbientEmitter nearEmitters[] = {
    {"fire", "nearEmbers"}, {"water", "nearSnow"}, {"earth", "nearLeaves"}, {"air", "nearSand"}};
// clang-format on

// Adds a layer to the world, with those of the emitters that belong to the battle's setting.
runtime::Container& addParticleLayer(Game& game, runtime::Container& world,
                                     std::span<const AmbientEmitter> emitters) {
  auto& layer = world.make<runtime::Container>();
  for (const AmbientEmitter& emitter : emitters) {
    if (emitter.setting == game.environmentID) EmitParticles(game, emitter.preset, layer);
  }
  return layer;
}

}  // namespace

void Surroundings::CreateBackground(const Game& game, runtime::Container& parent) {
  background_ = &parent.make<runtime::Container>();
  picture_ = nullptr;
  if (game.traits().has(OWN_GROUND)) return;  // the mode draws the ground itself
  const runtime::TexturePtr texture = game.texture("env_" + game.environmentID);  // such as "env_fire"
  if (!texture) return;
  picture_ = &background_->make<runtime::Image>(texture);
  Resize(game);
}

void Surroundings::CreateParticles(Game& game, runtime::Container& world) {
  fixedLayer_ = &addParticleLayer(game, world, fixedEmitters);
  nearLayer_ = &addParticleLayer(game, world, nearEmitters);
}

void Surroundings::Resize(const Game& game) {
  if (!picture_) return;
  runtime::Image& picture = *picture_;
  picture.setScale(1);  // so that its own size can be read
  const double scaleToFillHeight = game.screenHeight / picture.height();
  const double scaleToFillWidth = game.screenWidth / picture.width();
  const double scaleToFill = std::max(scaleToFillHeight, scaleToFillWidth);
  constexpr double reserve = 1.25;  // larger than the screen, so that panning never shows the picture's edge
  picture.setScale(reserve * scaleToFill);
  picture.x = (game.screenWidth - picture.width()) / 2;
  picture.y = (game.screenHeight - picture.height()) / 2;
}

void Surroundings::Follow(runtime::Point focus) {
  fixedLayer_->setPosition(focus);
  nearLayer_->setPosition(focus);
}

void Surroundings::Pan(int panX, int panY, int width, int height) {
  // How far the board is from the centre of the screen
  const double x = panX - width / 2.0;
  const double y = panY - height / 2.0;
  background_->setPosition({x * 0.25, y * 0.25});  // follows the board slowly, because it is far away
  // The particles are in the board's world and move with it. This moves them back.
  fixedLayer_->setPosition({-x, -y});
  nearLayer_->setPosition({-1.5 * x, -1.5 * y});
}

}  // namespace battle
