#include "battle/hud/debug_procs.h"

#include <algorithm>

#include "battle/game.h"

namespace battle {

// Called when the battle shows its interface. Adds a row of lamps, one for each stage.
void DebugProcs::Added() {
  UIComponent::Added();
  // By stage: spells, assists, skills that begin, comparison, skills that end, resolved
  constexpr std::array icons{"dproc_dbff", "dproc_ass", "dproc_son", "dproc_comp", "dproc_soff", "dproc_end"};
  static_assert(icons.size() == numStages);
  constexpr double distanceBetweenLamps = 53;
  constexpr double middleOfRow = (numStages - 1) / 2.0;  // between the third and the fourth lamp

  for (std::size_t stage = 0; stage < lamps_.size(); ++stage) {
    const double x = distanceBetweenLamps * (static_cast<double>(stage) - middleOfRow);
    Lamp& lamp = lamps_[stage];
    lamp.icon = &make<runtime::Image>(game.texture(icons[stage])).center();
    lamp.icon->x = x;
    lamp.flash = &make<runtime::Image>(game.texture("phase_buble")).center();
    lamp.flash->x = x;
    lamp.flash->blendMode = runtime::BlendMode::add;
    lamp.flash->alpha = 0;
  }
  Switch(numStages);  // dims all icons
  StageResized();
  setUpdatable(true);
}

void DebugProcs::Switch(Stage stage) {
  for (const Lamp& lamp : lamps_) lamp.icon->alpha = 0.25;
  if (stage == numStages) return;  // no stage is running

  const Lamp& lampOfStage = lamps_[stage];
  lampOfStage.icon->alpha = 1;
  lampOfStage.flash->alpha = 0.75;
}

// Called in each frame. Lets the flashes fade.
void DebugProcs::Update(double) {
  constexpr double fadingPerFrame = 0.01;
  for (const Lamp& lamp : lamps_) {
    const double fadedAlpha = lamp.flash->alpha - fadingPerFrame;
    lamp.flash->alpha = std::max(0.0, fadedAlpha);
  }
}

// Called when the size of the screen changes. Places the lamps below the turn clock.
void DebugProcs::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition({game.screenWidth / 2.0, 80 * game.screenScaleFactor});
}

}  // namespace battle
