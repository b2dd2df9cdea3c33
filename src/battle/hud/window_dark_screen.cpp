#include "battle/hud/window_dark_screen.h"

#include <algorithm>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/taps.h"

namespace battle {

WindowDarkScreen::WindowDarkScreen(Game& game) : Window(game) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

// Called when the window opens. Update then fades it in.
void WindowDarkScreen::Added() {
  Window::Added();
  AddDarkness();
  alpha = 0;
}

// Called when the player taps the screen. Returns whether this window takes the tap.
bool WindowDarkScreen::HitTest(int mx, int my) const {
  const runtime::Point point{double(mx), double(my)};
  for (const Window* window : game.gui.GetWindows<Window>()) {
    if (window == this) continue;
    const bool isPartHit = Taps::FindIn(*window, point) != nullptr;  // such as a button
    if (isPartHit) return false;
    const bool isWindowHit = window->isCollidable && window->HitTest(mx, my);
    if (isWindowHit) return false;
  }
  return true;
}

void WindowDarkScreen::Close() {
  isClosing_ = true;
  setUpdatable(true);
}

// Called in each frame while the screen gets darker or brighter.
void WindowDarkScreen::Update(double seconds) {
  constexpr double darkening = 5, brightening = 10;  // opacity per second
  const double change = isClosing_ ? -brightening : darkening;
  alpha = std::clamp(alpha + change * seconds, 0.0, 1.0);
  const bool isBright = isClosing_ && alpha == 0;
  const bool isDark = !isClosing_ && alpha == 1;
  if (isBright) game.gui.CloseWindow(this);
  if (isDark) setUpdatable(false);  // until Close
}

}  // namespace battle
