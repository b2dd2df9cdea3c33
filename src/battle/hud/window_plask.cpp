#include "battle/hud/window_plask.h"

#include "battle/game.h"
#include "battle/hud/gui.h"

namespace battle {

struct WindowPlask::Box {};
WindowPlask::WindowPlask(Game& game, Settings settings) : Window(game), settings(std::move(settings)) {}
void WindowPlask::Close() {
  const auto callback = settings.cancelCallback;
  game.gui.CloseWindow(this);
  if (callback) callback();
}
void WindowPlask::Added() {
  Window::Added();
  if (settings.useAutoclosing) game.after(5000, [this] { Close(); });
}
void WindowPlask::Removed() { Window::Removed(); }
void WindowPlask::Update(double) {}
void WindowPlask::StageResized() {}

WindowDarkScreen::WindowDarkScreen(Game& game) : Window(game) {}
void WindowDarkScreen::Close() {}
void WindowDarkScreen::Added() { Window::Added(); }
void WindowDarkScreen::Update(double) {}
void WindowDarkScreen::StageResized() {}

}  // namespace battle
