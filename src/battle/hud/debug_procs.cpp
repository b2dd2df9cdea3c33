#include "battle/hud/debug_procs.h"

#include <algorithm>

#include "battle/game.h"

namespace battle {

void DebugProcs::Added() {
  UIComponent::Added();
  // By stage: spells, assists, skills that begin, comparison, skills that end, resolved
  constexpr std::array icons{"dproc_dbff", "dproc_ass", "dproc_son", "dproc_comp", "dproc_soff", "dproc_end"};
  static_assert(icons.size() == numStages);
  constexpr double pitch = 53, middleStage = (numStages - 1) / 2.0;
  for (std::size_t i = 0; i < lamps_.size(); ++i) {
    const double x = pitch * (static_cast<double>(i) - middleStage);
    const auto add = [&](const char* picture) {
      auto& image = make<runtime::Image>(game.texture(picture)).center();
      image.x = x;
      return &image;
    };
    lamps_[i].icon = add(icons[i]);
    lamps_[i].flash = add("phase_buble");
    lamps_[i].flash->blendMode = runtime::BlendMode::add;
    lamps_[i].flash->alpha = 0;
  }
  Switch();  // dims all icons
  StageResized();
  setUpdatable(true);
}

void DebugProcs::Removed() {
  lamps_ = {};
  UIComponent::Removed();
}

void DebugProcs::Switch(Stage stage) {
  const bool isAdded = lamps_[0].icon != nullptr;
  if (!isAdded) return;
  for (const Lamp& lamp : lamps_) lamp.icon->alpha = 0.25;
  if (stage == numStages) return;
  lamps_[stage].icon->alpha = 1;
  lamps_[stage].flash->alpha = 0.75;
}

void DebugProcs::Update(double) {
  constexpr double fadingPerFrame = 0.01;
  for (const Lamp& lamp : lamps_) lamp.flash->alpha = std::max(0.0, lamp.flash->alpha - fadingPerFrame);
}

void DebugProcs::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition({game.screenWidth / 2.0, 80 * game.screenScaleFactor});
}

}  // namespace battle
