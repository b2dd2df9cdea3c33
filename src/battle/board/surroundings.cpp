#include "battle/board/surroundings.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/mode_traits.h"

namespace battle {

namespace {

struct AmbientEmitter {
  const char* setting;
  const char* preset;  // name of an EmitterPreset
  int layer;
};
constexpr AmbientEmitter ambientEmitters[] = {
    // setting  preset             layer
    {"fire", "paralaxSmoke", 1},        {"fire", "paralaxFire1", 1},   {"fire", "paralaxFire2", 2},
    {"water", "paralaxSnowfog", 1},     {"water", "paralaxSnow1", 1},  {"water", "paralaxSnow2", 2},
    {"earth", "paralaxDirtyLens", 1},   {"earth", "paralaxEarth1", 1}, {"earth", "paralaxEarth2", 2},
    {"air", "paralaxWind", 1},          {"air", "paralaxSand1", 1},    {"air", "paralaxSand2", 2},
    {"dungeon", "dungeonNearMotes", 1},
};

}  // namespace

void Surroundings::Create(Game& game, runtime::Container& world) {
  const std::string& setting = game.environmentID;  // such as "fire"
  const bool hasPicture = !game.traits().has(OWN_GROUND);
  if (hasPicture) {
    const runtime::TexturePtr texture = game.texture("env_" + setting);
    if (texture) background->make<runtime::Image>(texture);
  }

  ambient1 = &world.make<runtime::Container>();
  ambient2 = &world.make<runtime::Container>();
  for (const AmbientEmitter& emitter : ambientEmitters) {
    if (setting != emitter.setting) continue;
    runtime::Container& layer = emitter.layer == 1 ? *ambient1 : *ambient2;
    EmitParticles(game, emitter.preset, layer);
  }
  Resize(game);
}

void Surroundings::Resize(const Game& game) {
  const bool hasPicture = background->numChildren() > 0;
  if (!hasPicture) return;
  runtime::DisplayObject& picture = background->childAt(0);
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
  ambient1->setPosition(focus);
  ambient2->setPosition(focus);
}

void Surroundings::Pan(int panX, int panY, int width, int height) {
  // How far the board is from the centre of the screen
  const double x = panX - width / 2.0;
  const double y = panY - height / 2.0;
  background->setPosition({x * 0.25, y * 0.25});  // follows the board slowly, because it is far away
  // These two move with the board: -1 keeps a layer in place on the screen, -1.5 moves it against the board.
  ambient1->setPosition({-x, -y});
  ambient2->setPosition({-1.5 * x, -1.5 * y});
}

}  // namespace battle
