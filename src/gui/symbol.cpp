#include "gui/symbol.h"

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
  const bool isLastName = dot == std::string_view::npos;
  const std::string_view name = path.substr(0, dot);
  for (const auto& child : parent.children()) {
    if (child->name != name) continue;
    if (isLastName) return child.get();

    const auto* container = dynamic_cast<const runtime::Container*>(child.get());
    if (!container) return nullptr;
    const std::string_view restOfPath = path.substr(dot + 1);
    return findAt(restOfPath, *container);
  }
  return nullptr;
}

runtime::DisplayObject* Symbol::lookUp(std::string_view path) const { return findAt(path, *this); }

void Symbol::addChild(std::shared_ptr<DisplayObject> child, const std::string& name, Coordinate x,
                      Coordinate y, std::optional<int> index) {
  child->x = x.value_or(child->x);
  child->y = y.value_or(child->y);
  child->name = name;
  if (index) {
    addChildAt(std::move(child), *index);
  } else {
    addChild(std::move(child));
  }
}

void Symbol::addChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                           const DisplayObject& sibling, Coordinate x, Coordinate y) {
  addChild(std::move(child), name, x, y, childIndex(sibling));
}

void Symbol::replaceChild(std::shared_ptr<DisplayObject> child, const std::string& name, Coordinate x,
                          Coordinate y, std::optional<int> index) {
  DisplayObject* replaced = lookUp(name);
  if (replaced) {
    // Removing a child lowers the index of all children above it by 1. The replaced child's own index is
    // lowered, too: the new child is added one place below the old one, unless that was the lowest.
    const bool isLowered = index && *index >= childIndex(*replaced);
    removeChild(*replaced);
    if (isLowered) --*index;
  }
  addChild(std::move(child), name, x, y, index);
}

void Symbol::replaceChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                               const DisplayObject& sibling, Coordinate x, Coordinate y) {
  replaceChild(std::move(child), name, x, y, childIndex(sibling));
}

void Symbol::removeChild(std::string_view name) {
  DisplayObject* child = lookUp(name);
  if (child) removeChild(*child);
}

void Symbol::onClick(std::function<void()> handler) {
  click_.reset();  // removes the previous handler
  if (handler) click_.emplace(gui, *this, std::move(handler));
}

void Symbol::setClickable(bool isClickable) {
  handCursor = isClickable;
  if (!isClickable) {
    setLit(false);
  } else if (!pointer_) {  // it is clickable for the first time, so there is no listener yet
    const auto onPointer = [this](const runtime::PointerEvent& event) { updateLight(event); };
    constexpr int beforeClicks = 1;  // the priority; click handlers are called later, and stop the event
    runtime::Signal<runtime::PointerEvent&>& pointerEvents = pointer();
    pointer_ = pointerEvents.add(onPointer, beforeClicks);
  }
}

// Called for each pointer event of the symbol. Lights it up while the mouse pointer is over it, or while the
// finger on it may still click.
void Symbol::updateLight(const runtime::PointerEvent& event) {
  using enum runtime::PointerEvent::Kind;
  const runtime::PointerEvent::Kind firstEvent = gui.mobile ? press : over;
  if (event.kind == firstEvent) setLit(true);

  bool mayStillClick = event.kind != out;
  if (gui.mobile) {
    const bool isLifted = event.kind == release;
    const bool hasMovedTooFar = event.kind == move && !gui.application.stage.pointerTracker().mayTap();
    if (isLifted || hasMovedTooFar) mayStillClick = false;
  }
  if (!mayStillClick) setLit(false);
}

// Buttons override this. Other symbols only light up on a phone.
void Symbol::setLit(bool isLit) {
  if (!gui.mobile) return;
  if (isLit && isClickable()) {
    shine = livelyShine;
  } else {
    shine = runtime::Color(0, 0, 0);
  }
}

// The box from the layout, whatever the symbol's children are.
std::optional<runtime::Rectangle> Symbol::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf(bounds_);
}

// The message is such as "'asset_dlg_player' has no Button 'btn_close'".
void Child::throwMissing(const std::type_info& kind) const {
  const std::string expected = runtime::nameOf(kind) + " '" + std::string(path_) + "'";
  throw std::runtime_error("'" + symbol_.name + "' has no " + expected);
}

}  // namespace gui
