#include "battle/hud/turn_banner.h"

#include "battle/game.h"

namespace battle {

struct WindowTurnSelection::Toss {};
WindowTurnSelection::WindowTurnSelection(Game& game) : Window(game) {}
void WindowTurnSelection::SetTurnSide(int) {}
void WindowTurnSelection::Added() { Window::Added(); }
void WindowTurnSelection::Removed() { Window::Removed(); }
void WindowTurnSelection::Update(double) {}
void WindowTurnSelection::StageResized() {}

struct UINextTurnMessage::Banner {};
UINextTurnMessage::UINextTurnMessage(Game& game, double x, double y) : UIComponent(game, x, y) {}
void UINextTurnMessage::Show(const std::string&, const std::string&, runtime::Rgb) {}
bool UINextTurnMessage::isShowing() const { return {}; }
void UINextTurnMessage::Added() { UIComponent::Added(); }
void UINextTurnMessage::Removed() { UIComponent::Removed(); }
void UINextTurnMessage::Update(double) {}
void UINextTurnMessage::StageResized() {}

struct UITurnTime::Clock {};
UITurnTime::UITurnTime(Game& game, double x, double y)
    : UIComponent(game, x, y), turnTimer(game.timers, 1000) {}
void UITurnTime::Start() {}
void UITurnTime::Stop() {}
void UITurnTime::Pause() {}
void UITurnTime::Resume() {}
void UITurnTime::Added() { UIComponent::Added(); }
void UITurnTime::Removed() { UIComponent::Removed(); }
void UITurnTime::Update(double) {}

}  // namespace battle
