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

// Returns null if the button has no caption.
TextField* Button::findCaption() const {
  for (const auto& child : children()) {
    auto* text = dynamic_cast<TextField*>(child.get());
    if (text) return text;
  }
  return nullptr;
}

void Button::setText(std::string_view text) {
  TextField* caption = findCaption();
  if (caption) caption->setText(text);
}

std::string Button::text() const {
  const TextField* caption = findCaption();
  return caption ? caption->text() : "";
}

void Button::setEnabled(bool enabled) {
  if (enabled == this->enabled()) return;
  setClickable(enabled);
  if (enabled) {
    filters.clear();
  } else {
    runtime::addOnce(filters, gui.looks.disabled);  // makes the button grey
  }
}

// Called with true when the pointer may click the button, and with false when it no longer may.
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

// The pointer hits the button as a whole, never one of its children.
runtime::DisplayObject* Button::hit(runtime::Point point) {
  if (!touchable) return nullptr;
  if (hitByContent) {
    const bool hitsContent = Container::hit(point) != nullptr;
    return hitsContent ? this : nullptr;
  }

  runtime::Rectangle touchArea = bounds();
  if (gui.mobile) {  // fingers are less precise than a mouse
    touchArea.x -= fingerReach;
    touchArea.y -= fingerReach;
    touchArea.width += 2 * fingerReach;
    touchArea.height += 2 * fingerReach;
  }
  return touchArea.contains(point) ? this : nullptr;
}

// Only draws the face, which then draws the button's children.
void Button::draw(runtime::Canvas& canvas) const { canvas.draw(face_); }

std::optional<runtime::Rectangle> Button::Face::contentBounds(const runtime::Matrix& toSpace) const {
  return button.contentBounds(toSpace);
}

// Draws the button's children. `Button::draw` would draw the face again.
void Button::Face::draw(runtime::Canvas& canvas) const { button.Container::draw(canvas); }

}  // namespace gui
