#include "checker.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/text_field.h"
#include "lobby/screens/screen.h"

namespace {

struct Checker {
  const gui::Symbol& view;
  const runtime::Rectangle all;
  std::vector<std::string> faults;
  struct Found {
    std::string path;
    runtime::Rectangle bounds;
  };
  std::vector<Found> buttons, texts;

  // `shown` is the visible part of the list that contains `parent`; not set outside of lists.
  void visit(const runtime::Container& parent, const std::string& path,
             std::optional<runtime::Rectangle> shown = {}) {
    if (parent.scrollRectangle) shown = parent.getBounds(&view);
    for (const auto& child : parent.children()) {
      if (!child->visible) continue;
      const std::string name = path + "." + child->name;
      if (const auto* text = dynamic_cast<const runtime::TextField*>(child.get())) {
        if (isTooSmall(*text)) faults.push_back(name + ": '" + text->text() + "' is too small");
        if (!text->fits()) faults.push_back(name + ": '" + text->text() + "' doesn't fit");
        texts.push_back({name, boundsOf(*text)});
      }
      if (dynamic_cast<const gui::Button*>(child.get())) check(name, child->getBounds(&view), shown);
      if (const auto* container = dynamic_cast<const runtime::Container*>(child.get()))
        visit(*container, name, shown);
    }
  }

  // The font size must be at least 19 on a display of 1280x720, after all scaling. Only text that shrinks to
  // stay on one line may be smaller.
  bool isTooSmall(const runtime::TextField& text) const {
    constexpr double smallest = 18.99;
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const double scale = std::hypot(toView.c, toView.d);
    runtime::TextField::Style style = text.style();
    if (text.text().empty() || style.size * scale >= smallest) return false;
    style.size = smallest / scale;
    return style.wrap || runtime::TextField(view.gui.font, text.text(), style).fits();
  }

  // Returns the bounds of the drawn letters, in the view's coordinates.
  runtime::Rectangle boundsOf(const runtime::TextField& text) const {
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const runtime::Rectangle drawn = text.drawnBounds();
    const runtime::Point corner = toView * runtime::Point{drawn.x, drawn.y},
                         other = toView * runtime::Point{drawn.right(), drawn.bottom()};
    return {corner.x, corner.y, other.x - corner.x, other.y - corner.y};
  }

  void check(const std::string& name, runtime::Rectangle bounds,
             const std::optional<runtime::Rectangle>& shown) {
    constexpr double tolerance = 3;
    if (shown) {
      if (!bounds.intersects(*shown)) return;
      const double top = std::max(bounds.y, shown->y), bottom = std::min(bounds.bottom(), shown->bottom());
      bounds = {bounds.x, top, bounds.width, bottom - top};
    } else if (bounds.x < all.x - tolerance || bounds.y < all.y - tolerance ||
               bounds.right() > all.right() + tolerance || bounds.bottom() > all.bottom() + tolerance) {
      faults.push_back(name + " sticks out");
    }
    const runtime::Rectangle core{bounds.x + tolerance, bounds.y + tolerance, bounds.width - 2 * tolerance,
                                  bounds.height - 2 * tolerance};
    for (const Found& other : buttons) {
      // A small button may lie on a large one, for example on a card that is a button itself.
      const bool within = other.bounds.contains({bounds.x, bounds.y}) &&
                          other.bounds.contains({bounds.right(), bounds.bottom()});
      if (!within && core.intersects(other.bounds)) faults.push_back(name + " lies over " + other.path);
    }
    for (const Found& text : texts) {
      if (core.intersects(text.bounds)) faults.push_back(name + " lies over " + text.path);
    }
    buttons.push_back({name, bounds});
  }
};

}  // namespace

std::vector<std::string> faultsOf(const gui::Symbol& view, double height) {
  runtime::Rectangle all = view.bounds();
  if (dynamic_cast<const lobby::Screen*>(&view)) all.height = height;
  Checker checker{view, all, {}, {}, {}};
  checker.visit(view, view.name);
  return checker.faults;
}
