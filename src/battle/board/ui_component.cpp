#include "battle/board/ui_component.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

UIComponent::UIComponent(Game& game, double x, double y) : Entity(game, x, y) { pausable = false; }

UIComponent* UIComponent::Add(UIComponent* component, runtime::Container* container) {
  if (!container) container = this;
  components_.push_back(component);
  if (isInWindow_) component->isInWindow_ = true;
  game.scene.Add(component, container);
  return component;
}

void UIComponent::Remove(UIComponent* component) {
  Disown(component);
  game.scene.Remove(component);
}

void UIComponent::Disown(UIComponent* component) { std::erase(components_, component); }

runtime::TextField& UIComponent::AddText(const std::string& text, const runtime::TextField::Style& style,
                                         runtime::Container* container) {
  if (!container) container = this;
  auto& field = container->make<runtime::TextField>(game.font, /*text=*/"", style);
  SetText(field, text, style.size);
  return field;
}

// Sets the text in this size, or in a smaller one if it wouldn't fit into the field's box.
void UIComponent::SetText(runtime::TextField& field, const std::string& text, double size) {
  runtime::TextField::Style style = field.style();
  style.size = size;
  style.even = true;  // lines of about equal length
  field.setStyle(style);
  field.setText(text);
  const bool hasFixedBox = style.boxWidth > 0 && style.boxHeight > 0;
  if (hasFixedBox) field.shrinkToFit(style.boxWidth, style.boxHeight);
}

runtime::Point UIComponent::screenCentre() const {
  // The top inset is deliberately ignored.
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double left = leftInset;
  const double right = game.screenWidth - double(rightInset);
  const double bottom = game.screenHeight - double(bottomInset);
  return {(left + right) / 2, bottom / 2};
}

void UIComponent::Removed() {
  const bool freesParts = isInWindow_ && !game.isDestroying();  // the end of the battle frees everything
  const std::vector<UIComponent*> parts = std::exchange(components_, {});
  for (UIComponent* part : parts) {
    game.scene.Remove(part);
    if (freesParts) game.discard(*part);
  }
  Entity::Removed();
}

void Window::AddDarkness() {
  darkness_ = &make<runtime::Image>(game.texture("pixel_black_alpha"));
  darkness_->smoothing = false;
  Window::StageResized();  // subclasses may not be ready for their own version yet
}

void Window::StageResized() {
  if (!darkness_) return;
  constexpr double margin = 10;  // beyond each edge of the screen
  darkness_->setPosition({-margin, -margin});
  darkness_->setWidth(game.screenWidth + 2 * margin);
  darkness_->setHeight(game.screenHeight + 2 * margin);
}

}  // namespace battle
