#include "battle/hud/emotes.h"

namespace battle {

struct UIMessage::Bubble {};
UIMessage::UIMessage(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}
void UIMessage::Show(int) {}
void UIMessage::Added() { UIComponent::Added(); }
void UIMessage::Update(double) {}

struct WindowEmotes::Panel {};
WindowEmotes::WindowEmotes(Game& game) : Window(game) {}
void WindowEmotes::Close() {}
void WindowEmotes::Added() { Window::Added(); }
void WindowEmotes::Update(double) {}
void WindowEmotes::StageResized() {}

}  // namespace battle
