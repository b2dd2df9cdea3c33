#include "battle/board/ui_component.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

UIComponent::UIComponent(Game& game, double x, double y) : Entity(game, x, y) { pausable = false; }

UIComponent* UIComponent::Add(UIComponent* component, runtime::Container* container) {
  components_.push_back(component);
  if (freesPartsWhenRemoved) component->freesPartsWhenRemoved = true;
  game.scene.Add(component, container ? container : this);
  return component;
}

void UIComponent::Remove(UIComponent* component) {
  Disown(component);
  game.scene.Remove(component);
}

void UIComponent::Disown(UIComponent* component) { std::erase(components_, component); }

runtime::TextField& UIComponent::AddText(const std::string& text, const runtime::TextField::Style& style,
                                         runtime::Container* container) {
  auto& field = (container ? *container : *this).make<runtime::TextField>(game.font, "", style);
  SetText(field, text, style.size);
  return field;
}

void UIComponent::SetText(runtime::TextField& field, const std::string& text, double size) {
  auto style = field.style();
  style.size = size;
  style.even = true;  // lines of about equal length
  field.setStyle(style);
  field.setText(text);
  const bool hasFixedBox = style.boxWidth > 0 && style.boxHeight > 0;
  if (hasFixedBox) field.shrinkToFit(style.boxWidth, style.boxHeight);
}

runtime::Point UIComponent::screenCentre() const {
  // The top inset is deliberately ignored.
  const auto& [left, top, right, bottom] = game.session.safeAreaInsets;
  return {(game.screenWidth + double(left) - right) / 2, (game.screenHeight - double(bottom)) / 2};
}

void UIComponent::Removed() {
  const auto components = std::exchange(components_, {});
  for (UIComponent* component : components) {
    game.scene.Remove(component);
    // At the end of the battle, the game frees all entities itself.
    if (freesPartsWhenRemoved && !game.isDestroying()) game.discard(*component);
  }
  Entity::Removed();
}

runtime::Image* Window::AddDarkness() {
  auto& image = make<runtime::Image>(game.texture("pixel_black_alpha"));
  image.smoothing = false;
  CoverScreen(image);
  return &image;
}

void Window::CoverScreen(runtime::DisplayObject& darkness) const {
  constexpr double margin = 10;
  darkness.setPosition({-margin, -margin});
  darkness.setWidth(game.screenWidth + 2 * margin);
  darkness.setHeight(game.screenHeight + 2 * margin);
}

}  // namespace battle
