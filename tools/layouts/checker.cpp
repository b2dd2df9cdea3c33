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
  const runtime::Rectangle area;  // in which all buttons must be
  std::vector<std::string> faults;
  struct Element {
    std::string path;
    runtime::Rectangle bounds;  // in the view's coordinates
  };
  std::vector<Element> buttons, texts;  // that were already visited

  // `listBounds` are those of the list that contains `parent`; not set outside of lists.
  void visit(const runtime::Container& parent, const std::string& path,
             std::optional<runtime::Rectangle> listBounds = {}) {
    if (parent.scrollRectangle) listBounds = parent.getBounds(&view);
    for (const auto& child : parent.children()) {
      if (!child->visible) continue;
      const std::string childPath = path + "." + child->name;
      if (const auto* text = dynamic_cast<const runtime::TextField*>(child.get()))
        checkText(childPath, *text);
      if (dynamic_cast<const gui::Button*>(child.get()))
        checkButton(childPath, child->getBounds(&view), listBounds);
      if (const auto* container = dynamic_cast<const runtime::Container*>(child.get()))
        visit(*container, childPath, listBounds);
    }
  }

  void checkText(const std::string& path, const runtime::TextField& text) {
    if (isTooSmall(text)) faults.push_back(path + ": '" + text.text() + "' is too small");
    if (!text.fits()) faults.push_back(path + ": '" + text.text() + "' doesn't fit");
    texts.push_back({path, letterBoundsOf(text)});
  }

  // The font size must be at least 19 on a display of 1280x720, after all scaling. Only text that has to
  // shrink to stay on one line may be smaller.
  bool isTooSmall(const runtime::TextField& text) const {
    constexpr double smallest = 18.99;  // 19 with rounding errors
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const double verticalScale = std::hypot(toView.c, toView.d);
    runtime::TextField::Style style = text.style();
    if (text.text().empty() || style.size * verticalScale >= smallest) return false;
    if (style.wrap) return true;
    style.size = smallest / verticalScale;
    const bool hadToShrink = !runtime::TextField(view.gui.font, text.text(), style).fits();
    return !hadToShrink;
  }

  // Returns the bounds of the drawn letters, in the view's coordinates.
  runtime::Rectangle letterBoundsOf(const runtime::TextField& text) const {
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const runtime::Rectangle drawn = text.drawnBounds();
    const runtime::Point topLeft = toView * runtime::Point{drawn.x, drawn.y},
                         bottomRight = toView * runtime::Point{drawn.right(), drawn.bottom()};
    return {topLeft.x, topLeft.y, bottomRight.x - topLeft.x, bottomRight.y - topLeft.y};
  }

  void checkButton(const std::string& path, const runtime::Rectangle& bounds,
                   const std::optional<runtime::Rectangle>& listBounds) {
    constexpr double tolerance = 3;
    runtime::Rectangle visible = bounds;
    if (listBounds) {  // the list may hide the button's upper or lower part, or all of it
      if (!bounds.intersects(*listBounds)) return;
      visible.y = std::max(bounds.y, listBounds->y);
      visible.height = std::min(bounds.bottom(), listBounds->bottom()) - visible.y;
    } else if (!contains(enlarged(area, tolerance), bounds)) {
      faults.push_back(path + " sticks out");
    }

    const runtime::Rectangle inner = enlarged(visible, -tolerance);
    for (const Element& other : buttons) {
      // A small button may lie on a large one, for example on a card that is a button itself.
      const bool isInside = other.bounds.contains({visible.x, visible.y}) &&
                            other.bounds.contains({visible.right(), visible.bottom()});
      if (!isInside && inner.intersects(other.bounds)) faults.push_back(path + " lies over " + other.path);
    }
    for (const Element& text : texts)
      if (inner.intersects(text.bounds)) faults.push_back(path + " lies over " + text.path);
    buttons.push_back({path, visible});
  }

  static runtime::Rectangle enlarged(const runtime::Rectangle& bounds, double margin) {
    return {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin};
  }
  static bool contains(const runtime::Rectangle& outer, const runtime::Rectangle& inner) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.right() <= outer.right() &&
           inner.bottom() <= outer.bottom();
  }
};

}  // namespace

std::vector<std::string> faultsOf(const gui::Symbol& view, double height) {
  runtime::Rectangle area = view.bounds();
  const bool isScreen = dynamic_cast<const lobby::Screen*>(&view);
  if (isScreen) area.height = height;
  Checker checker{.view = view, .area = area, .faults = {}, .buttons = {}, .texts = {}};
  checker.visit(view, view.name);
  return checker.faults;
}
