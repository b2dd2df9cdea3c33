#include "gui/button.h"

#include "gui/text_field.h"

namespace gui {

TextField* Button::caption() const {
  for (const auto& child : children()) {
    if (auto* text = dynamic_cast<TextField*>(child.get())) return text;
  }
  return nullptr;
}

void Button::setText(const std::string& text) {
  if (TextField* caption = this->caption()) caption->setText(text);
}

std::string Button::text() const {
  const TextField* caption = this->caption();
  return caption ? caption->text() : "";
}

void Button::setEnabled(bool enabled) { enabled_ = enabled; }

}  // namespace gui
