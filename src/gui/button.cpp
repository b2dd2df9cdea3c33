#include "gui/button.h"

#include "gui/gui.h"
#include "gui/text_field.h"
#include "runtime/canvas.h"
#include "runtime/lists.h"

namespace gui {

Button::Button(Gui& gui, const std::string& layout) : Button(gui) {
  name = layout;
  gui.layouts.build(*this, layout);
}

Button::Button(Gui& gui) : Symbol(gui) { setClickable(true); }

TextField* Button::caption() const {
  for (const auto& child : children()) {
    if (auto* text = dynamic_cast<TextField*>(child.get())) return text;
  }
  return nullptr;
}

void Button::setText(std::string_view text) {
  if (TextField* caption = this->caption()) caption->setText(text);
}

std::string Button::text() const {
  const TextField* caption = this->caption();
  return caption ? caption->text() : "";
}

void Button::setEnabled(bool enabled) {
  if (enabled == this->enabled()) return;
  setClickable(enabled);
  if (enabled) {
    filters.clear();
  } else {
    runtime::addOnce(filters, gui.looks.disabled);
  }
}

void Button::setLit(bool isLit) {
  if (isLit && enabled()) {
    const double offset = gui.mobile ? 1 : -1;  // pressed down by a finger, raised towards a mouse pointer
    face_.setPosition({offset, offset});
    face_.shine = livelyShine;
  } else {
    face_.setPosition({0, 0});
    face_.shine = runtime::Color(0, 0, 0);
  }
}

// The button's whole box reacts to the pointer, even where its picture is transparent.
runtime::DisplayObject* Button::hit(runtime::Point point) {
  if (!touchable) return nullptr;
  if (hitByContent) return Container::hit(point) ? this : nullptr;
  const double reach = gui.mobile ? fingerReach : 0;
  const runtime::Rectangle& box = bounds();
  const runtime::Rectangle touchArea{box.x - reach, box.y - reach, box.width + 2 * reach,
                                     box.height + 2 * reach};
  return touchArea.contains(point) ? this : nullptr;
}

void Button::draw(runtime::Canvas& canvas) const { canvas.draw(face_); }

std::optional<runtime::Rectangle> Button::Face::contentBounds(const runtime::Matrix& toSpace) const {
  return button.contentBounds(toSpace);
}

void Button::Face::draw(runtime::Canvas& canvas) const { button.Container::draw(canvas); }

}  // namespace gui
