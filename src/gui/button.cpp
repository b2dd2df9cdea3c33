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

Button::Button(Gui& gui) : Symbol(gui) {
  using enum runtime::PointerEvent::Kind;
  setButtonMode(true);
  const auto begin = gui.mobile ? press : over;
  pointer_ = pointer().add(
      [this, begin](const runtime::PointerEvent& event) {
        if (event.kind == begin) react(true);
        const bool slides = event.kind == move && !this->gui.application.stage.mayTap();
        if (event.kind == out || (begin == press && (event.kind == release || slides))) react(false);
      },
      1);
}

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
  setButtonMode(enabled);
  if (enabled) {
    filters.clear();
  } else {
    runtime::addOnce(filters, gui.looks.disabled);
    react(false);
  }
}

void Button::react(bool lively) {
  lively = lively && enabled();
  face_.x = face_.y = !lively ? 0 : gui.mobile ? 1 : -1;
  face_.shine = lively ? runtime::Color(0x181814) : runtime::Color(0, 0, 0);
}

// Its whole box is there for the pointer, wherever its picture has holes.
runtime::DisplayObject* Button::hit(runtime::Point point) {
  if (!touchable) return nullptr;
  return (hitByContent ? Container::hit(point) != nullptr : DisplayObject::covers(point)) ? this : nullptr;
}

void Button::draw(runtime::Canvas& canvas) const { canvas.draw(face_); }

std::optional<runtime::Rectangle> Button::Face::contentBounds(const runtime::Matrix& toSpace) const {
  return button.contentBounds(toSpace);
}

void Button::Face::draw(runtime::Canvas& canvas) const { button.Container::draw(canvas); }

}  // namespace gui
