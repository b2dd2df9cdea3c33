#include "battle/hud/window_plask.h"

namespace battle {

struct WindowPlask::Box {};
WindowPlask::WindowPlask(Game& game, Settings settings) : Window(game), settings(std::move(settings)) {}
void WindowPlask::Close() {}
void WindowPlask::Added() { Window::Added(); }
void WindowPlask::Removed() { Window::Removed(); }
void WindowPlask::Update(double) {}
void WindowPlask::StageResized() {}

WindowDarkScreen::WindowDarkScreen(Game& game) : Window(game) {}
void WindowDarkScreen::Close() {}
void WindowDarkScreen::Added() { Window::Added(); }
void WindowDarkScreen::Update(double) {}
void WindowDarkScreen::StageResized() {}

}  // namespace battle
