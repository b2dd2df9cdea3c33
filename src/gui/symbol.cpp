#include "gui/symbol.h"

#include <cmath>
#include <stdexcept>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/text_field.h"
#include "runtime/type_name.h"

namespace gui {

Symbol::Symbol(Gui& gui, const std::string& layout) : gui(gui) {
  name = layout;
  gui.layouts.build(*this, layout);
}

Child Symbol::child(std::string_view path) const { return {*this, path, lookUp(path)}; }
Children Symbol::children(std::string_view prefix) const { return {*this, prefix}; }
TextField& Symbol::textField(std::string_view path) const { return child(path); }
Button& Symbol::button(std::string_view path) const { return child(path); }
Symbol& Symbol::symbol(std::string_view path) const { return child(path); }
runtime::DisplayObject& Symbol::displayObject(std::string_view path) const { return child(path); }

// Returns the child at a path such as "wg_title_bar.lbl_title", or null.
static runtime::DisplayObject* findAt(std::string_view path, const runtime::Container& parent) {
  const std::size_t dot = path.find('.');
  const std::string_view name = path.substr(0, dot);
  for (const auto& child : parent.children()) {
    if (child->name != name) continue;
    const bool isLastName = dot == std::string_view::npos;
    if (isLastName) return child.get();
    const auto* container = dynamic_cast<const runtime::Container*>(child.get());
    return container ? findAt(path.substr(dot + 1), *container) : nullptr;
  }
  return nullptr;
}

runtime::DisplayObject* Symbol::lookUp(std::string_view path) const { return findAt(path, *this); }

void Symbol::addChild(std::shared_ptr<DisplayObject> child, const std::string& name, double x, double y,
                      int index) {
  if (!std::isnan(x)) child->x = x;
  if (!std::isnan(y)) child->y = y;
  child->name = name;
  if (index == onTop) return addChild(std::move(child));
  addChildAt(std::move(child), index);
}

void Symbol::addChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                           const DisplayObject& sibling, double x, double y) {
  addChild(std::move(child), name, x, y, childIndex(sibling));
}

void Symbol::replaceChild(std::shared_ptr<DisplayObject> child, const std::string& name, double x, double y,
                          int index) {
  if (DisplayObject* replaced = lookUp(name)) {
    // The new child is added below the one that has this index now. If that one is above the replaced child,
    // the removal lowers its index by 1. No view passes the index of the replaced child itself.
    const bool isAboveReplaced = index != onTop && childIndex(*replaced) <= index;
    removeChild(*replaced);
    if (isAboveReplaced) --index;
  }
  addChild(std::move(child), name, x, y, index);
}

void Symbol::replaceChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                               const DisplayObject& sibling, double x, double y) {
  replaceChild(std::move(child), name, x, y, childIndex(sibling));
}

void Symbol::removeChild(std::string_view name) {
  if (DisplayObject* child = lookUp(name)) removeChild(*child);
}

void Symbol::onClick(std::function<void()> handler) {
  click_.reset();
  if (handler) click_.emplace(gui, *this, std::move(handler));
}

void Symbol::setClickable(bool isClickable) {
  handCursor = isClickable;
  if (!isClickable) {
    setLit(false);
  } else if (!pointer_) {
    constexpr int beforeClicks = 1;  // runs before the click handlers, because they stop the event
    pointer_ =
        pointer().add([this](const runtime::PointerEvent& event) { updateLight(event); }, beforeClicks);
  }
}

void Symbol::updateLight(const runtime::PointerEvent& event) {
  using enum runtime::PointerEvent::Kind;
  const bool mayClick = event.kind == (gui.mobile ? press : over);
  if (mayClick) setLit(true);

  const bool fingerSlides = event.kind == move && !gui.application.stage.pointerTracker().mayTap();
  const bool fingerCantClick = gui.mobile && (event.kind == release || fingerSlides);
  if (event.kind == out || fingerCantClick) setLit(false);
}

void Symbol::setLit(bool isLit) {
  if (gui.mobile) shine = isLit && isClickable() ? livelyShine : runtime::Color(0, 0, 0);
}

std::optional<runtime::Rectangle> Symbol::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf(bounds_);
}

void Child::missing(const std::type_info& kind) const {
  throw std::runtime_error("'" + symbol_.name + "' has no " + runtime::nameOf(kind) + " '" +
                           std::string(path_) + "'");
}

}  // namespace gui
