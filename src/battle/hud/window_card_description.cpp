#include "battle/hud/window_card_description.h"

#include "battle/hud/gui.h"

namespace battle {

struct WindowCardDescription::Plaque {};
WindowCardDescription::WindowCardDescription(Game& game) : Window(game) {}
void WindowCardDescription::Set(const CardObject&) { openingComplete = true; }
void WindowCardDescription::Close() { game.gui.CloseWindow(this); }
void WindowCardDescription::Added() { Window::Added(); }
void WindowCardDescription::Removed() { Window::Removed(); }
void WindowCardDescription::Update(double) {}
void WindowCardDescription::StageResized() {}

struct WindowCardLogDescription::Plaque {};
WindowCardLogDescription::WindowCardLogDescription(Game& game) : Window(game) {}
void WindowCardLogDescription::Set(UICardLoged&) {}
void WindowCardLogDescription::Close() {}
void WindowCardLogDescription::Added() { Window::Added(); }
void WindowCardLogDescription::Removed() { Window::Removed(); }
void WindowCardLogDescription::Update(double) {}
void WindowCardLogDescription::StageResized() {}

}  // namespace battle
