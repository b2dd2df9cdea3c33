#include "battle/hud/ui_button.h"

namespace battle {

UIButton::UIButton(Game& game, double x, double y, runtime::TexturePtr texture)
    : UIComponent(game, x, y), texture_(std::move(texture)) {}
void UIButton::Pressed() {}
void UIButton::Released(bool, bool) {}
void UIButton::Added() { UIComponent::Added(); }
void UIButton::Removed() { UIComponent::Removed(); }
void UIButton::Update(double) {}

}  // namespace battle
