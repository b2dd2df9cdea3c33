#include "battle/hud/ui_component.h"

namespace battle {

UIComponent::UIComponent(Game& game, double x, double y) : Entity(game, x, y) {}
UIComponent* UIComponent::Add(UIComponent*, runtime::Container*) { return {}; }
void UIComponent::Remove(UIComponent*) {}
void UIComponent::Removed() { Entity::Removed(); }

}  // namespace battle
