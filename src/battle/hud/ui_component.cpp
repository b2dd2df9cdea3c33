#include "battle/hud/ui_component.h"

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

UIComponent::UIComponent(Game& game, double x, double y) : Entity(game, x, y) { pausable = false; }

UIComponent* UIComponent::Add(UIComponent* component, runtime::Container* container) {
  components_.push_back(component);
  game.scene.Add(component, container ? container : this);
  return component;
}

void UIComponent::Remove(UIComponent* component) {
  Forget(component);
  game.scene.Remove(component);
}

void UIComponent::Forget(UIComponent* component) { std::erase(components_, component); }

void UIComponent::Removed() {
  for (UIComponent* component : std::exchange(components_, {})) game.scene.Remove(component);
  Entity::Removed();
}

}  // namespace battle
