#include "checker.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/text_field.h"
#include "lobby/screens/screen.h"

namespace {

// Visits all visible children of a view, and collects their faults.
struct Checker {
  const gui::Symbol& view;
  const runtime::Rectangle area;  // in which all buttons must be
  std::vector<std::string> faults;
  struct Element {
    std::string path;
    runtime::Rectangle bounds;  // in the view's coordinates
  };
  std::vector<Element> buttons, texts;  // that were already visited

  // Checks all children, and theirs. `listBounds` are those of the list that contains `parent`; not set
  // outside of lists.
  void visit(const runtime::Container& parent, const std::string& path,
             std::optional<runtime::Rectangle> listBounds = {}) {
    const bool isList = parent.scrollRectangle.has_value();
    if (isList) listBounds = parent.getBounds(&view);
    for (const auto& child : parent.children()) {
      if (!child->visible) continue;
      const std::string childPath = path + "." + child->name;  // such as "dlg_chat.btn_close"
      if (const auto* text = dynamic_cast<const runtime::TextField*>(child.get())) {
        checkText(childPath, *text);
      }
      if (const auto* image = dynamic_cast<const runtime::Image*>(child.get())) {
        checkPicture(childPath, *image);
      }
      if (dynamic_cast<const gui::Button*>(child.get())) {
        checkButton(childPath, child->getBounds(&view), listBounds);
      }
      if (const auto* container = dynamic_cast<const runtime::Container*>(child.get())) {
        visit(*container, childPath, listBounds);
      }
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
    if (text.text().empty()) return false;
    constexpr double smallest = 18.99;  // 19 with rounding errors
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const double verticalScale = std::hypot(toView.c, toView.d);
    const double sizeInView = text.style().size * verticalScale;
    if (sizeInView >= smallest) return false;

    const bool hasSeveralLines = text.style().wrap;
    if (hasSeveralLines) return true;

    // Tries whether the text would also fit in the smallest permitted size.
    runtime::TextField::Style largerStyle = text.style();
    largerStyle.size = smallest / verticalScale;
    const runtime::TextField largerText(view.gui.font, text.text(), largerStyle);
    return largerText.fits();
  }

  // Returns the bounds of the drawn letters, in the view's coordinates.
  runtime::Rectangle letterBoundsOf(const runtime::TextField& text) const {
    const runtime::Matrix toView = view.globalMatrix().inverted() * text.globalMatrix();
    const runtime::Rectangle drawn = text.drawnBounds();  // in the text's own coordinates
    const runtime::Point topLeft = toView * runtime::Point{drawn.x, drawn.y};
    const runtime::Point bottomRight = toView * runtime::Point{drawn.right(), drawn.bottom()};
    const runtime::Point size = bottomRight - topLeft;
    return {topLeft.x, topLeft.y, size.x, size.y};
  }

  // A picture may be up to a quarter wider or narrower than it was drawn.
  void checkPicture(const std::string& path, const runtime::Image& image) {
    if (!image.texture) return;
    const runtime::Matrix toView = view.globalMatrix().inverted() * image.globalMatrix();
    const double horizontalScale = std::hypot(toView.a, toView.b);
    const double verticalScale = std::hypot(toView.c, toView.d);
    const auto [smallerScale, largerScale] = std::minmax({horizontalScale, verticalScale});
    const bool isDistorted = largerScale > 1.25 * smallerScale;
    if (isDistorted) {
      const std::string picture = view.gui.pictures.nameOf(*image.texture);
      faults.push_back(path + ": the picture '" + picture + "' is distorted");
    }
  }

  // `listBounds` are those of the list that contains the button; not set outside of lists.
  void checkButton(const std::string& path, const runtime::Rectangle& bounds,
                   const std::optional<runtime::Rectangle>& listBounds) {
    if (!listBounds) {
      const bool isInView = contains(enlarged(area, tolerance), bounds);
      if (!isInView) faults.push_back(path + " sticks out");
      checkOverlaps(path, bounds);
      return;
    }

    // A list can be scrolled, so it may hide the button's upper or lower part, or all of it.
    const bool isHidden = !bounds.intersects(*listBounds);
    if (isHidden) return;
    runtime::Rectangle visiblePart = bounds;
    visiblePart.y = std::max(bounds.y, listBounds->y);
    const double visibleBottom = std::min(bounds.bottom(), listBounds->bottom());
    visiblePart.height = visibleBottom - visiblePart.y;
    checkOverlaps(path, visiblePart);
  }

  // Compares a button with the buttons and texts that were visited before it.
  void checkOverlaps(const std::string& path, const runtime::Rectangle& button) {
    const runtime::Rectangle inner = enlarged(button, -tolerance);
    for (const Element& other : buttons) {
      // A small button may lie on a large one, for example on a card that is a button itself.
      const bool isOnLargerButton = other.bounds.contains({button.x, button.y}) &&
                                    other.bounds.contains({button.right(), button.bottom()});
      if (isOnLargerButton) continue;
      if (inner.intersects(other.bounds)) faults.push_back(path + " lies over " + other.path);
    }
    for (const Element& text : texts) {
      if (inner.intersects(text.bounds)) faults.push_back(path + " lies over " + text.path);
    }
    buttons.push_back({path, button});
  }

  static constexpr double tolerance = 3;  // buttons may stick out or overlap by this much

  // Adds the margin on all sides. A negative one makes the rectangle smaller.
  static runtime::Rectangle enlarged(const runtime::Rectangle& bounds, double margin) {
    const double left = bounds.x - margin;
    const double top = bounds.y - margin;
    return {left, top, bounds.width + 2 * margin, bounds.height + 2 * margin};
  }
  static bool contains(const runtime::Rectangle& outer, const runtime::Rectangle& inner) {
    if (inner.x < outer.x || inner.right() > outer.right()) return false;
    return inner.y >= outer.y && inner.bottom() <= outer.bottom();
  }
};

}  // namespace

std::vector<std::string> faultsOf(const gui::Symbol& view, double height) {
  runtime::Rectangle area = view.bounds();
  const bool isScreen = dynamic_cast<const lobby::Screen*>(&view);
  if (isScreen) area.height = height;  // screens fill the display
  Checker checker{.view = view, .area = area, .faults = {}, .buttons = {}, .texts = {}};
  checker.visit(view, view.name);
  return checker.faults;
}
