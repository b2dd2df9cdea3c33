#include "battle/hud/debug_procs.h"

#include <algorithm>

#include "battle/game.h"

namespace battle {

void DebugProcs::Added() {
  UIComponent::Added();
  constexpr std::array pictures{"dproc_dbff", "dproc_ass",  "dproc_son",
                                "dproc_comp", "dproc_soff", "dproc_end"};
  static_assert(pictures.size() == numStages);
  constexpr double pitch = 53;
  for (std::size_t i = 0; i < lights_.size(); ++i) {
    for (auto [image, picture] :
         {std::pair{&lights_[i].icon, pictures[i]}, {&lights_[i].flash, "phase_buble"}}) {
      *image = &make<runtime::Image>(game.texture(picture)).center();
      (*image)->x = pitch * (static_cast<double>(i) - 2.5);
    }
    lights_[i].flash->blendMode = runtime::BlendMode::add;
    lights_[i].flash->alpha = 0;
  }
  Switch();
  StageResized();
  setUpdatable(true);
}

void DebugProcs::Removed() {
  lights_ = {};
  UIComponent::Removed();
}

void DebugProcs::Switch(Stage stage) {
  for (int i = 0; i < static_cast<int>(lights_.size()); ++i) {
    if (!lights_[i].icon) return;
    lights_[i].icon->alpha = i == stage ? 1 : 0.25;
    if (i == stage) lights_[i].flash->alpha = 0.75;
  }
}

void DebugProcs::Update(double) {
  for (const Light& light : lights_) light.flash->alpha = std::max(0.0, light.flash->alpha - 0.01);
}

void DebugProcs::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition({game.screenWidth / 2.0, 80 * game.screenScaleFactor});
}

}  // namespace battle
