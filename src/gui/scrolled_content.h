// What a ScrollController scrolls: which part of the content is visible, and how far it can be scrolled.
#pragma once

#include <memory>
#include <optional>

#include "runtime/container.h"

namespace gui {

// One of the two directions. Accesses its members of points and rectangles, so that both can share their
// code.
struct ScrollAxis {
  double runtime::Point::*xOrY;
  double runtime::Rectangle::*leftOrTop;
  double runtime::Rectangle::*widthOrHeight;

  double coordinate(const runtime::Point& point) const { return point.*xOrY; }
  double& coordinate(runtime::Point& point) const { return point.*xOrY; }
  double start(const runtime::Rectangle& box) const { return box.*leftOrTop; }
  double size(const runtime::Rectangle& box) const { return box.*widthOrHeight; }
};
inline constexpr ScrollAxis horizontalAxis{&runtime::Point::x, &runtime::Rectangle::x,
                                           &runtime::Rectangle::width};
inline constexpr ScrollAxis verticalAxis{&runtime::Point::y, &runtime::Rectangle::y,
                                         &runtime::Rectangle::height};

// The content is shown in a part of its container, the viewport. The viewport is in units of the container,
// everything else in those of the content. The content is drawn at whole units.
class ScrolledContent {
 public:
  using Rectangle = runtime::Rectangle;

  // The content is hidden until `setViewport` is called, so that it doesn't count when the container is
  // measured.
  ScrolledContent(runtime::Container& content, runtime::Container& container);
  ~ScrolledContent() { content_->scrollRectangle.reset(); }  // shows the whole content again
  ScrolledContent(const ScrolledContent&) = delete;

  runtime::Container& container() const { return *container_; }
  // Returns by how far the content has to be scrolled so that it follows a finger from one point of the stage
  // to another.
  runtime::Point stepBetween(runtime::Point from, runtime::Point to) const;

  Rectangle childrenBounds() const;
  void forgetChildrenBounds() { childrenBounds_.reset(); }  // after the children have changed
  // The area of the content that can be scrolled. If it isn't set, this is the bounds of the children.
  Rectangle area() const { return givenArea_ ? *givenArea_ : childrenBounds(); }
  // `scale` is the size of one unit of the content, in units of the container.
  void setArea(const std::optional<Rectangle>& area, double scale);

  Rectangle viewport() const;  // the whole container if it isn't set
  // Shows the start of the content in this viewport, and returns true. If it is the current viewport, the
  // content stays where it is.
  bool setViewport(const std::optional<Rectangle>& viewport);

  bool isClipped() const { return content_->scrollRectangle.has_value(); }
  Rectangle visiblePart() const { return content_->scrollRectangle.value_or(Rectangle{}); }
  runtime::Point position() const { return {visiblePart().x, visiblePart().y}; }  // of the visible part
  void scrollTo(runtime::Point position);

  // The scroll positions at which the start and the end of the content are visible. For content that is
  // shorter than the viewport, the "highest" one is below the lowest.
  struct Range {
    double lowest, highest;
  };
  Range range(const ScrollAxis& axis) const;
  // How far the content is scrolled: 0 at its start, 0.5 in the middle, 1 at its end. The player can drag it
  // further than that; the result is then below 0 or above 1.
  double relativePosition(const ScrollAxis& axis) const;
  bool isBeyondEnd(const ScrollAxis& axis) const;

 private:
  void enlargeArea(double width, double height);
  runtime::Point sizeInContent(const Rectangle& areaOfContainer) const;
  void setVisiblePart(const Rectangle& part);

  const std::shared_ptr<runtime::Container> content_, container_;
  std::optional<Rectangle> givenArea_;
  mutable std::optional<Rectangle> childrenBounds_, viewport_;  // not set until first needed
};

}  // namespace gui
