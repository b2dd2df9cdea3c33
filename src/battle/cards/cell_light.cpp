#include "battle/cards/cell_light.h"

#include <algorithm>
#include <utility>

namespace battle {

CellLight::CellLight(runtime::TexturePtr picture) : Image(std::move(picture)) { visible = false; }

void CellLight::SwitchOn() { visible = isOn_ = isBrightening_ = true; }

void CellLight::Update(double seconds) {
  if (isOn_) {
    Pulse(seconds);
  } else {
    FadeOut(seconds);
  }
}

// Brightens the light, then lets it pulse between `dimmest` and full brightness.
void CellLight::Pulse(double seconds) {
  constexpr double dimmest = 0.75;
  if (isBrightening_) {
    const bool hasJustBeenSwitchedOn = alpha < dimmest;
    const double speed = hasJustBeenSwitchedOn ? 2 : 1;
    alpha = std::min(1.0, alpha + speed * seconds);
    isBrightening_ = alpha < 1;
  } else {
    alpha = std::max(0.0, alpha - seconds);
    isBrightening_ = alpha <= dimmest;
  }
}

void CellLight::FadeOut(double seconds) {
  alpha = std::max(0.0, alpha - 2 * seconds);  // takes half a second at most
  visible = alpha > 0;
}

}  // namespace battle
