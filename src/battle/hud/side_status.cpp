#include "battle/hud/side_status.h"

namespace battle {

struct UIHealthBar::Column {};
UIHealthBar::UIHealthBar(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}
int UIHealthBar::health() const { return {}; }
void UIHealthBar::Decrease(int) {}
void UIHealthBar::Increase(int) {}
void UIHealthBar::Added() { UIComponent::Added(); }
void UIHealthBar::Update(double) {}

UIAvatar::UIAvatar(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}
void UIAvatar::ActivateGlow() {}
void UIAvatar::DeactivateGlow() {}
void UIAvatar::Added() { UIComponent::Added(); }
void UIAvatar::Update(double) {}

UIPlayerName::UIPlayerName(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}
void UIPlayerName::Added() { UIComponent::Added(); }

UICounter::UICounter(Game& game, double x, double y) : UIComponent(game, x, y) {}
void UICounter::Increase() {}
void UICounter::Added() { UIComponent::Added(); }
void UICounter::StageResized() {}

}  // namespace battle
