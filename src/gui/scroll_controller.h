// Scrolls content by dragging it with a finger or the mouse. The content stays in place until the finger has
// clearly moved, coasts when it is released, and springs back from beyond its ends.
#pragma once

#include <memory>
#include <optional>

#include "gui/scrolled_content.h"
#include "runtime/signal.h"

namespace gui {

class Gui;
class ScrollBars;

// Positions and the content rectangle are in the content's own units, the viewport in those of the container.
// The content is drawn at whole units, but moves by fractions of them.
class ScrollController {
 public:
  using Rectangle = runtime::Rectangle;
  using Point = runtime::Point;

  explicit ScrollController(Gui& gui);
  ~ScrollController();

  // Lets the player scroll `content` in `container`, which receives the pointer's events and gets the scroll
  // bars. `viewport` is the part of the container in which the content is visible; by default it is the whole
  // container. `contentRect` is the area of the content that can be scrolled; by default it is the bounds of
  // its children. `scaleRatio` is the size of one unit of the content, in units of the container.
  // A controller scrolls one content at a time. It keeps both objects alive until `removeScrollControll`.
  void addScrollControl(runtime::Container& content, runtime::Container& container,
                        const std::optional<Rectangle>& viewport = {},
                        const std::optional<Rectangle>& contentRect = {}, double scaleRatio = 1);
  void removeScrollControll();  // ends the scrolling, so that the controller can be used for other content
  void pauseScrolling() { paused_ = true; }
  void resumeScrolling() { paused_ = false; }

  // Content and viewport
  void contentHasChanged();  // has to be called when children were added or removed
  // Changes the area of the content that can be scrolled. If the content is scrolled beyond the end of this
  // area, it jumps to its start, or springs back to the end with `animated`.
  void setContentRect(const std::optional<Rectangle>& rect, bool animated = false);
  // Changes the part of the container in which the content is visible, and scrolls to the content's start.
  void setContainerViewport(const std::optional<Rectangle>& viewport);
  std::optional<Rectangle> contentRect() const;  // the area that can be scrolled; not set without content
  Rectangle contentBounds() const;               // the bounds of the content's children
  Rectangle containerViewport() const;           // the part of the container in which the content is visible
  bool contentHeightFitsViewport() const;

  // Scrolls until this point of the content is at the top left corner of the viewport.
  void scrollTo(Point position, bool animated = false);
  void scrollToOrigin(bool animated = false);
  void scrollToTop(bool animated = false);
  void scrollToBottom(bool animated = false);
  void scrollToLeft(bool animated = false);
  void scrollToRight(bool animated = false);
  void scrollToPage(int page, bool animated = true);  // does nothing unless exactly one direction is enabled
  // Scrolls to a page, which has the viewport's size. {1, 0} is the page to the right of the first one.
  void setCurrentPage(Point page, bool animated = true);

  // Returns the point of the content that is at the top left corner of the viewport.
  Point scrollPosition() const;
  Point speed() const { return speed_; }
  Point currentPage() const { return currentPage_; }
  bool touchingScreen() const { return touch_ != Touch::none; }
  bool scrollingWithinContentArea() const;
  // Remains true until the frame after the finger was lifted.
  bool followsFinger() const { return touchingScreen() || hasPendingMove_; }
  bool inFreeScrollingState() const { return !animationTarget_ && !followsFinger(); }

  // Settings. A change takes effect immediately.
  bool verticalScrollingEnabled = true, horizontalScrollingEnabled = false;
  bool displayVerticalScrollbar = false, displayHorizontalScrollbar = false;
  bool pagingEnabled = false;  // released content stops at a whole page, which has the viewport's size
  double wheelScrollingMagnitude = 10;
  // Not used by this class, only by the layout of its owner
  int contentMarginWidth = 0, contentMarginHeight = 0;

  // Sent whenever the content scrolls, except by `scrollTo` without animation
  runtime::Signal<> scrollPositionChange;
  runtime::Signal<> pageChange;

 private:
  void endCoasting();
  void startAnimation(Point target);
  double pageAfterRelease(const ScrollAxis& axis) const;

  void handlePointer(runtime::PointerEvent& event);
  void press(Point position);
  void move(Point position);
  void release(Point position);
  void turnWheel(double delta);

  void beginMotion();
  void listenToFrames();
  void frameStep();
  void animatedStep(double milliseconds);
  double reachableTarget(const ScrollAxis& axis) const;
  void fingerStep(double milliseconds);
  void freeStep(double milliseconds);
  double nextFreePosition(const ScrollAxis& axis, double milliseconds) const;
  // A step is `guided` by a finger or an animation, or it moves released content, which is `coasting` or
  // `stopping` at an end when it springs back.
  enum class Motion { guided, coasting, stopping };
  void moveBy(Point step, double milliseconds, Point highestSpeeds, Motion motion);
  double allowedDistance(const ScrollAxis& axis, double step, double longestStep, Motion motion) const;
  void updateSpeed(Point step, double milliseconds);
  void stopMovement();
  void snapToPage();

  void updateScrollBars();

  Gui& gui_;
  std::optional<ScrolledContent> content_;  // not set while there is nothing to scroll
  double contentScale_ = 1;                 // container units in one unit of the content
  std::unique_ptr<ScrollBars> bars_;

  // The pointer, in stage pixels
  enum class Touch { none, mayBeTap, drag };  // `mayBeTap` until the finger has clearly moved
  Touch touch_ = Touch::none;
  bool paused_ = false;
  bool hasPendingMove_ = false;                   // whether the finger has moved since the last frame
  Point fingerAtLastStep_, finger_;               // in the last frame, which has moved the content, and now
  double lastPressTime_ = 0, lastFrameTime_ = 0;  // milliseconds
  double pendingWheelDistance_ = 0;               // turned, but not scrolled yet: less than a unit

  // The motion. Speeds are in units per millisecond. `speed_` is smoothed, and only used to determine the
  // motion's direction and end.
  Point speed_;
  Point exactPosition_;    // the scroll position after the last step, not rounded, unlike the drawn one
  Point speedOfLastStep_;  // released content continues with it
  std::optional<Point> animationTarget_;
  Point animationSpeed_, currentPage_;
  bool isMovingToPage_ = false;  // whether released content is still moving to its page

  runtime::Listener pointer_, frames_;
};

}  // namespace gui
