#include "gui/scrolled_content.h"

#include <algorithm>
#include <cmath>

namespace gui {

using runtime::Point;
using runtime::Rectangle;

static Rectangle toWholeUnits(const Rectangle& box) {
  return {std::trunc(box.x), std::trunc(box.y), std::trunc(box.width), std::trunc(box.height)};
}

ScrolledContent::ScrolledContent(runtime::Container& content, runtime::Container& container)
    : content_(std::static_pointer_cast<runtime::Container>(content.shared_from_this())),
      container_(std::static_pointer_cast<runtime::Container>(container.shared_from_this())) {
  content_->scrollRectangle = Rectangle{};  // nothing is visible
}

// If the finger moves up, the visible part moves down on the content.
Point ScrolledContent::stepBetween(Point from, Point to) const {
  return content_->globalToLocal(from) - content_->globalToLocal(to);
}

Rectangle ScrolledContent::childrenBounds() const {
  if (childrenBounds_) return *childrenBounds_;
  Rectangle bounds;  // empty, so `united` ignores it
  for (const auto& child : content_->children()) {
    bounds = bounds.united(child->getBounds(content_.get()));
  }
  childrenBounds_ = bounds;
  return bounds;
}

void ScrolledContent::setArea(const std::optional<Rectangle>& area, double scale) {
  childrenBounds_.reset();
  givenArea_ = area;
  if (!givenArea_) return;
  givenArea_ = toWholeUnits(*area);
  // Short content gets the viewport's size, converted to the content's units, so that it can't be scrolled.
  const Rectangle viewport = this->viewport();
  enlargeArea(viewport.width / scale, viewport.height / scale);
}

// Gives the area at least this size, in whole units.
void ScrolledContent::enlargeArea(double width, double height) {
  givenArea_->width = std::max(givenArea_->width, std::trunc(width));
  givenArea_->height = std::max(givenArea_->height, std::trunc(height));
}

Rectangle ScrolledContent::viewport() const {
  if (!viewport_) viewport_ = toWholeUnits(container_->getBounds(container_.get()));
  return *viewport_;
}

bool ScrolledContent::setViewport(const std::optional<Rectangle>& viewport) {
  const std::optional<Rectangle> oldViewport = viewport_;
  viewport_ = viewport;
  const Rectangle newViewport = this->viewport();
  // Not converted to the content's units as in `setArea`, since all lists have a scale of 1 anyway.
  if (givenArea_) enlargeArea(newViewport.width, newViewport.height);
  const bool isFirstViewport = visiblePart().empty();
  const bool hasChanged = oldViewport != newViewport;
  if (!isFirstViewport && !hasChanged) return false;

  const Rectangle content = area();
  const Point size = sizeInContent(newViewport);
  setVisiblePart({content.x, content.y, std::trunc(size.x), std::trunc(size.y)});
  return true;
}

// Converts the size of an area of the container to the content's units.
Point ScrolledContent::sizeInContent(const Rectangle& areaOfContainer) const {
  const Point topLeft = container_->localToGlobal({areaOfContainer.x, areaOfContainer.y});
  const Point bottomRight = container_->localToGlobal({areaOfContainer.right(), areaOfContainer.bottom()});
  return content_->globalToLocal(bottomRight) - content_->globalToLocal(topLeft);
}

void ScrolledContent::scrollTo(Point position) {
  const Rectangle visible = visiblePart();
  setVisiblePart({position.x, position.y, visible.width, visible.height});
}

void ScrolledContent::setVisiblePart(const Rectangle& part) {
  content_->scrollRectangle =
      Rectangle{std::floor(part.x), std::floor(part.y), std::floor(part.width), std::floor(part.height)};
}

ScrolledContent::Range ScrolledContent::range(const ScrollAxis& axis) const {
  const Rectangle content = area();
  const double start = axis.start(content);
  return {.lowest = start, .highest = start + axis.size(content) - axis.size(visiblePart())};
}

double ScrolledContent::relativePosition(const ScrollAxis& axis) const {
  const auto [lowest, highest] = range(axis);
  const double scrolled = axis.coordinate(position()) - lowest;
  const double longestWay = highest - lowest;
  if (longestWay > 0) return scrolled / longestWay;

  // Short content is completely visible. It has only one valid position, and any other one is beyond an end.
  constexpr double beforeStart = -1, afterEnd = 2;
  if (scrolled == 0) return 0;
  return scrolled < 0 ? beforeStart : afterEnd;
}

bool ScrolledContent::isBeyondEnd(const ScrollAxis& axis) const {
  const double relative = relativePosition(axis);
  return relative < 0 || relative > 1;
}

}  // namespace gui
