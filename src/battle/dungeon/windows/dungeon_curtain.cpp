#include "battle/dungeon/windows/dungeon_curtain.h"

#include <algorithm>
#include <utility>

#include "battle/game.h"
#include "runtime/shape.h"

namespace battle {

// Called when the dungeon starts.
void DungeonCurtain::Added() {
  UIComponent::Added();
  darkness_ = &make<runtime::Shape>();
  StageResized();  // draws it
  setUpdatable(true);
}

void DungeonCurtain::Close(std::function<void()> onDark) { onDark_ = std::move(onDark); }

// Called in each frame. Darkens or brightens the screen.
void DungeonCurtain::Update(double seconds) {
  constexpr double fadingSpeed = 2;  // per second: darkening and brightening take half a second each
  const bool isDarkening = onDark_ != nullptr;
  const double speed = isDarkening ? fadingSpeed : -fadingSpeed;
  const double newAlpha = darkness_->alpha + speed * seconds;
  darkness_->alpha = std::clamp(newAlpha, 0.0, 1.0);

  const bool isBlack = darkness_->alpha == 1;
  if (isDarkening && isBlack) {
    const std::function<void()> onDark = std::exchange(onDark_, nullptr);  // the screen brightens from now on
    onDark();
  }
}

// Called when the size of the screen has changed.
void DungeonCurtain::StageResized() {
  const double screenWidth = game.screenWidth, screenHeight = game.screenHeight;
  darkness_->clear();
  darkness_->rectangle({0, 0, screenWidth, screenHeight}, /*color=*/0);
}

}  // namespace battle
