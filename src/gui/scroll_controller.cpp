#include "gui/scroll_controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gui/gui.h"

namespace gui {

namespace {

// `smallestStep` is in units, the speeds are in units per millisecond.
constexpr double smallestStep = 1, smallestSpeed = 0.01, highestSpeed = 8;
constexpr double freeFriction = 0.0045;
// The spring pulls content back from beyond an end. Its target is `springDepth` units inside that end.
constexpr double endFriction = 3, endSpring = 0.03, springDepth = 10;
// Beyond an end, the content moves by this share of the finger's motion.
constexpr double dragFactorBeyondEnd = 0.5;
constexpr double animationTime = 150;  // milliseconds
constexpr double barThickness = 4, barMargin = 2, shortestBar = 100, shortestBarBeyondEnd = 10;
constexpr double fadeDelay = 250;  // milliseconds

runtime::Rectangle toWholeUnits(const runtime::Rectangle& box) {
  return {std::trunc(box.x), std::trunc(box.y), std::trunc(box.width), std::trunc(box.height)};
}

void enlargeTo(double width, double height, runtime::Rectangle& box) {
  box.width = std::max(box.width, std::trunc(width));
  box.height = std::max(box.height, std::trunc(height));
}

}  // namespace

// Accesses the members of one direction, so that both directions can share their code.
struct ScrollController::Axis {
  double Point::*xOrY;
  double Rectangle::*leftOrTop;
  double Rectangle::*widthOrHeight;
  double runtime::DisplayObject::*scaleXOrY;

  double coordinate(const Point& point) const { return point.*xOrY; }
  double& coordinate(Point& point) const { return point.*xOrY; }
  double start(const Rectangle& box) const { return box.*leftOrTop; }
  double& start(Rectangle& box) const { return box.*leftOrTop; }
  double size(const Rectangle& box) const { return box.*widthOrHeight; }
  double scale(const runtime::DisplayObject& object) const { return object.*scaleXOrY; }
  // Returns a point from its coordinates in this direction and in the other one.
  Point pointOf(double along, double across) const {
    return xOrY == &Point::x ? Point{along, across} : Point{across, along};
  }
  double lastStart(const Rectangle& content, const Rectangle& visible) const {  // the highest scroll position
    return start(content) + size(content) - size(visible);
  }
};
const ScrollController::Axis ScrollController::horizontal{&Point::x, &Rectangle::x, &Rectangle::width,
                                                          &runtime::DisplayObject::scaleX};
const ScrollController::Axis ScrollController::vertical{&Point::y, &Rectangle::y, &Rectangle::height,
                                                        &runtime::DisplayObject::scaleY};

ScrollController::ScrollController(Gui& gui) : gui_(gui) {}

ScrollController::~ScrollController() { removeScrollControll(); }

void ScrollController::addScrollControl(runtime::Container& content, runtime::Container& container,
                                        const std::optional<Rectangle>& viewport,
                                        const std::optional<Rectangle>& contentRect, double scaleRatio) {
  if (scaleRatio > 0) contentScale_ = scaleRatio;
  if (content_) {
    gui_.application.log.write("ScrollController Error - This controller is already in use.");
    return;
  }
  content_ = std::static_pointer_cast<runtime::Container>(content.shared_from_this());
  container_ = std::static_pointer_cast<runtime::Container>(container.shared_from_this());
  // An empty visible part hides the content while the container is measured below. `setContainerViewport`
  // then replaces it by the start of the content rectangle, which has to be set first.
  content_->scrollRectangle = Rectangle{};
  setContentRect(contentRect);
  setContainerViewport(viewport);
  for (auto* bar : {&verticalBar_, &horizontalBar_}) {
    *bar = std::make_shared<runtime::Shape>();
    (*bar)->alpha = 0;
    (*bar)->touchable = false;
  }
  updateScrollBars();
  pointer_ = container.pointer().add([this](runtime::PointerEvent& event) { handlePointer(event); });
}

void ScrollController::removeScrollControll() {
  if (!content_) return;
  pointer_.remove();
  frames_.remove();
  fading_.remove();
  fadeDelay_.cancel();
  content_->scrollRectangle.reset();
  container_->touchableChildren = true;
  for (const auto& bar : {verticalBar_, horizontalBar_}) container_->removeChild(*bar);
  content_ = container_ = nullptr;
  verticalBar_ = horizontalBar_ = nullptr;
  viewport_ = givenContentRect_ = cachedBounds_ = std::nullopt;
  animationTarget_.reset();
  isMovingToPage_ = false;
}

// Content and viewport

ScrollController::Rectangle ScrollController::contentBounds() const {
  if (!content_) return {};
  if (cachedBounds_) return *cachedBounds_;
  cachedBounds_ = Rectangle{};  // empty, so `united` ignores it
  for (const auto& child : content_->children()) {
    cachedBounds_ = cachedBounds_->united(child->getBounds(content_.get()));
  }
  return *cachedBounds_;
}

std::optional<ScrollController::Rectangle> ScrollController::contentRect() const {
  if (givenContentRect_) return givenContentRect_;
  return content_ ? std::optional(contentBounds()) : std::nullopt;
}

ScrollController::Rectangle ScrollController::containerViewport() const {
  if (!container_) return {};
  if (!viewport_) viewport_ = toWholeUnits(container_->getBounds(container_.get()));
  return *viewport_;
}

void ScrollController::setContentRect(const std::optional<Rectangle>& rect, bool animated) {
  if (!content_) return;
  givenContentRect_ = rect;  // if not set, `contentRect` returns the bounds of the content's children
  cachedBounds_.reset();
  if (givenContentRect_) {
    givenContentRect_ = toWholeUnits(*rect);
    // Short content gets the viewport's size, converted to the content's units, so that it can't be scrolled.
    const Rectangle viewport = containerViewport();
    enlargeTo(viewport.width / contentScale_, viewport.height / contentScale_, *givenContentRect_);
  }
  if (animated) {
    // Content that is beyond an end now springs back.
    lastFrameTime_ = gui_.application.clock->milliseconds();
    listenToFrames();
  } else if (!contentRect()->contains(scrollPosition())) {  // it was scrolled further than it now reaches
    scrollToOrigin();
  }
}

// The viewport is an area of the container. `visiblePart` is the area of the content that appears there.
void ScrollController::setContainerViewport(const std::optional<Rectangle>& viewport) {
  if (!content_) return;
  const std::optional<Rectangle> oldViewport = std::exchange(viewport_, viewport);
  const Rectangle newViewport = containerViewport();  // the whole container if none is given
  // Not converted to the content's units as in `setContentRect`, since all lists have a scale of 1 anyway.
  if (givenContentRect_) enlargeTo(newViewport.width, newViewport.height, *givenContentRect_);
  const bool isFirstViewport = visiblePart().empty();  // `addScrollControl` has just attached the content
  if (!isFirstViewport && oldViewport == newViewport) return;  // nothing has changed

  const auto toContent = [this](Point point) {
    return content_->globalToLocal(container_->localToGlobal(point));
  };
  // The viewport's size in the content's units
  const Point size =
      toContent({newViewport.right(), newViewport.bottom()}) - toContent({newViewport.x, newViewport.y});
  const Rectangle content = *contentRect();
  // Shows the start of the content.
  setVisiblePart({content.x, content.y, std::trunc(size.x), std::trunc(size.y)});
  endCoasting();
}

bool ScrollController::contentHeightFitsViewport() const {
  return content_ && contentBounds().height <= visiblePart().height;
}

// Current state

ScrollController::Point ScrollController::scrollPosition() const {
  return content_ ? Point{visiblePart().x, visiblePart().y} : Point{};
}

double ScrollController::relativePosition(const Axis& axis) const {
  const Rectangle content = *contentRect(), visible = visiblePart();
  const double scrolled = axis.start(visible) - axis.start(content);
  const double longestWay = axis.size(content) - axis.size(visible);
  if (longestWay > 0) return scrolled / longestWay;

  // Content that fits into the window has only one valid position. Any other one is beyond an end.
  if (scrolled == 0) return 0;
  return scrolled < 0 ? -1 : 2;
}

bool ScrollController::scrollingWithinContentArea() const {
  if (!content_) return false;
  const double x = relativePosition(horizontal), y = relativePosition(vertical);
  return x >= 0 && x <= 1 && y >= 0 && y <= 1;
}

bool ScrollController::isEnabled(const Axis& axis) const {
  return &axis == &vertical ? verticalScrollingEnabled : horizontalScrollingEnabled;
}

void ScrollController::setVisiblePart(const Rectangle& part) {
  content_->scrollRectangle =
      Rectangle{std::floor(part.x), std::floor(part.y), std::floor(part.width), std::floor(part.height)};
}

// Scrolling

void ScrollController::scrollTo(Point position, bool animated) {
  if (!content_ || !content_->scrollRectangle) return;
  if (animated) return startAnimation(position);
  setVisiblePart({position.x, position.y, visiblePart().width, visiblePart().height});
  endCoasting();
  updateScrollBars();
}

void ScrollController::startAnimation(Point target) {
  if (!animationTarget_) exactPosition_ = scrollPosition();
  animationTarget_ = target;
  const Point way = target - exactPosition_;
  animationSpeed_ = {std::min(highestSpeed, std::abs(way.x) / animationTime),
                     std::min(highestSpeed, std::abs(way.y) / animationTime)};
  lastFrameTime_ = gui_.application.clock->milliseconds();
  listenToFrames();
}

void ScrollController::scrollToOrigin(bool animated) {
  if (content_) scrollTo({contentRect()->x, contentRect()->y}, animated);
}

void ScrollController::scrollToTop(bool animated) {
  if (content_) scrollTo({scrollPosition().x, contentRect()->y}, animated);
}

void ScrollController::scrollToLeft(bool animated) {
  if (content_) scrollTo({contentRect()->x, scrollPosition().y}, animated);
}

void ScrollController::scrollToRight(bool animated) {
  if (content_) scrollTo({horizontal.lastStart(*contentRect(), visiblePart()), scrollPosition().y}, animated);
}

void ScrollController::scrollToBottom(bool animated) {
  if (!content_) return;
  contentHasChanged();
  const double y = vertical.lastStart(*contentRect(), visiblePart());
  if (y >= 0) scrollTo({scrollPosition().x, y}, animated);  // otherwise the content is too short to scroll
}

void ScrollController::scrollToPage(int page, bool animated) {
  if (horizontalScrollingEnabled == verticalScrollingEnabled) return;
  const Axis& enabled = horizontalScrollingEnabled ? horizontal : vertical;
  Point pages = currentPage_;
  enabled.coordinate(pages) = page;
  setCurrentPage(pages, animated);
}

void ScrollController::setCurrentPage(Point page, bool animated) {
  if (!content_) return;
  if (page != currentPage_) {
    currentPage_ = page;
    pageChange.dispatch(gui_.application.errors);
  }
  const Rectangle content = *contentRect();
  scrollTo({content.x + page.x * visiblePart().width, content.y + page.y * visiblePart().height}, animated);
}

void ScrollController::snapToPage() {
  if (isMovingToPage_ || !scrollingWithinContentArea()) return;
  isMovingToPage_ = true;
  setCurrentPage({pageAfterRelease(horizontal), pageAfterRelease(vertical)});
}

// Returns the page to show when the content is released: the nearest one, or the next in the direction of the
// motion if the current page is still the nearest.
double ScrollController::pageAfterRelease(const Axis& axis) const {
  const double pageSize = axis.size(visiblePart());
  const double scrolled = axis.start(visiblePart()) - axis.start(*contentRect());
  const double nearest = pageSize > 0 ? std::floor(scrolled / pageSize + 0.5) : 0;
  const double speed = axis.coordinate(speed_);  // above 0 if later pages come into view
  const bool hasLeftPage = nearest != axis.coordinate(currentPage_);
  if (speed == 0 || hasLeftPage) return nearest;
  return speed > 0 ? nearest + 1 : nearest - 1;
}

// The pointer

void ScrollController::handlePointer(runtime::PointerEvent& event) {
  switch (event.kind) {
    case runtime::PointerEvent::press:
      if (!paused_) press(event.position);
      break;
    case runtime::PointerEvent::move:
      if (touching_) move(event.position);
      break;
    case runtime::PointerEvent::release:
    case runtime::PointerEvent::out:
      if (touching_) release(event.position);
      break;
    case runtime::PointerEvent::wheel:
      if (!gui_.mobile) turnWheel(event.delta);
      break;
    default:
      break;  // taps are handled by the list's items
  }
}

void ScrollController::press(Point position) {
  if (isMovingToPage_) return;
  touching_ = true;
  mayStillBeTap_ = gui_.mobile;
  lastPressTime_ = gui_.application.clock->milliseconds();
  finger_ = position;
  fingerAtLastStep_ = position;
  listenToFrames();
}

void ScrollController::move(Point position) {
  if (mayStillBeTap_) {
    const Point way = position - finger_;
    const double tolerance = gui_.application.stage.tapTolerance();
    if (way.length() <= tolerance) return;
    mayStillBeTap_ = false;
    // Subtracts the tolerance, so that the content doesn't jump when it begins to follow the finger.
    fingerAtLastStep_ = finger_ + way * (tolerance / way.length());
  }
  hasPendingMove_ = true;
  finger_ = position;
}

void ScrollController::release(Point position) {
  touching_ = false;
  // Frames normally move the content with the finger, but this touch may have been too short for one.
  const bool hadNoFrame = lastPressTime_ > lastFrameTime_;
  const bool isSwipe = !mayStillBeTap_ && position != finger_;  // the finger still moves while it is lifted
  if (hadNoFrame && isSwipe) {
    frameStep();  // moves the content, which then coasts
  } else if (hadNoFrame) {
    stopMovement();  // a short touch stops coasting content
  }
  if (pagingEnabled) {
    hasPendingMove_ = false;  // the next frames move the content to a page instead
    snapToPage();
  }
}

void ScrollController::turnWheel(double delta) {
  if (!verticalScrollingEnabled || !inFreeScrollingState() || contentHeightFitsViewport()) return;
  const double step = delta > 0 ? -wheelScrollingMagnitude : wheelScrollingMagnitude;
  // The content then coasts as if a finger had moved it by this step in this time.
  constexpr double milliseconds = 30;
  constexpr Point speedLimits{.x = highestSpeed, .y = 800};  // 800: practically unlimited
  moveBy({0, step}, milliseconds, speedLimits, Motion::coasting);
  listenToFrames();
}

// The motion

void ScrollController::listenToFrames() {
  if (!frames_) frames_ = gui_.application.stage.frame.add([this](double) { frameStep(); });
}

void ScrollController::frameStep() {
  if (!content_ || !content_->scrollRectangle) return;
  const double now = gui_.application.clock->milliseconds(), passed = now - lastFrameTime_;
  if (passed == 0) return;
  lastFrameTime_ = now;
  if (animationTarget_) {
    animatedStep(passed);
  } else if (followsFinger()) {  // also if it was released since the last frame, after a last move
    fingerStep(passed);
  } else {
    freeStep(passed);
  }
  if (!content_) return;  // a listener of `scrollPositionChange` has removed the content
  const bool isAtRest = speed_ == Point{};
  // Content that is touched or beyond an end may move again, even if it rests in this frame.
  const bool hasFinished = isAtRest && !animationTarget_ && !touching_ && scrollingWithinContentArea();
  if (hasFinished) {
    isMovingToPage_ = false;  // the page has been reached
    frames_.remove();
    hideScrollBars();
  }
  container_->touchableChildren = isAtRest;  // so that a drag doesn't click them
}

void ScrollController::animatedStep(double milliseconds) {
  const Rectangle content = *contentRect(), visible = visiblePart();
  Point target, remaining;
  for (const Axis* axis : {&horizontal, &vertical}) {
    const double lowest = axis->start(content), highest = axis->lastStart(content, visible);
    const double current = axis->coordinate(exactPosition_);
    // An end limits the target, unless the content is already beyond it.
    double limited = axis->coordinate(*animationTarget_);
    if (current >= lowest) limited = std::max(limited, lowest);
    if (current <= highest) limited = std::min(limited, highest);
    axis->coordinate(target) = limited;
    axis->coordinate(remaining) = limited - current;
  }
  const bool hasArrived = std::abs(remaining.x) < smallestStep && std::abs(remaining.y) < smallestStep;
  // Moves by the whole remaining way, or as far as the animation's speed allows.
  if (!hasArrived) return moveBy(remaining, milliseconds, animationSpeed_, Motion::guided);
  animationTarget_.reset();
  scrollTo(target);
  stopMovement();
}

void ScrollController::fingerStep(double milliseconds) {
  // The content follows the finger: if that moves up, the visible part moves down on the content.
  Point step = content_->globalToLocal(fingerAtLastStep_) - content_->globalToLocal(finger_);
  for (const Axis* axis : {&horizontal, &vertical}) {
    const double relative = relativePosition(*axis);  // from 0 to 1 between the ends
    const bool isBeyondEnd = relative < 0 || relative > 1;
    if (isBeyondEnd) axis->coordinate(step) *= dragFactorBeyondEnd;
  }
  fingerAtLastStep_ = finger_;
  moveBy(step, milliseconds, {highestSpeed, highestSpeed}, Motion::guided);
  hasPendingMove_ = false;
}

// Returns the next position of content that friction slows down and a spring pulls to its target. This solves
// x'' = -friction * x' - spring * (x - target) for x = next, with x' = (next - current) * rate and
// x'' = (next - 2 * current + previous) * rate * rate.
static double nextPosition(double previous, double current, double milliseconds, double friction,
                           double spring, double target) {
  const double rate = 1 / milliseconds;
  return (current * (friction * rate + 2 * rate * rate) - previous * rate * rate + spring * target) /
         (rate * rate + friction * rate + spring);
}

// Moves released content, which coasts or springs back.
void ScrollController::freeStep(double milliseconds) {
  const Rectangle content = *contentRect(), visible = visiblePart();
  Point step;
  Motion motion = Motion::coasting;
  for (const Axis* axis : {&horizontal, &vertical}) {
    const double lowest = axis->start(content), highest = axis->lastStart(content, visible);
    const double relative = relativePosition(*axis);  // from 0 to 1 between the ends
    const bool isBeyondEnd = relative < 0 || relative > 1;
    const double friction = isBeyondEnd ? endFriction : freeFriction, spring = isBeyondEnd ? endSpring : 0;
    // The spring's target is a bit inside the end, so that the content really returns.
    const double target = relative < 0 ? lowest + springDepth : highest - springDepth;
    const double previous = axis->coordinate(previousExactPosition_);
    const double current = axis->coordinate(exactPosition_);
    double next = nextPosition(previous, current, milliseconds, friction, spring, target);

    // Content that springs back stops at the end.
    const bool returnsToStart = current < lowest && next > lowest;
    const bool returnsToEnd = current > highest && next < highest;
    if (returnsToStart) next = lowest;
    if (returnsToEnd) next = highest;
    if (returnsToStart || returnsToEnd) motion = Motion::stopping;
    axis->coordinate(step) = next - axis->start(visible);  // `moveBy` adds it to the visible part's start
  }
  moveBy(step, milliseconds, {highestSpeed, highestSpeed}, motion);
}

// Scrolls by this step, which took the given time. The content is drawn at whole units. Only steps that a
// finger or an animation guides start from the exact position, so that their fractions add up.
void ScrollController::moveBy(Point step, double milliseconds, Point highestSpeeds, Motion motion) {
  const Point from = motion == Motion::guided ? exactPosition_ : scrollPosition();
  Rectangle target = visiblePart();
  Point moved;
  for (const Axis* axis : {&horizontal, &vertical}) {
    const double maxStep = axis->coordinate(highestSpeeds) * milliseconds;
    const double distance = allowedDistance(*axis, axis->coordinate(step), maxStep, motion);
    axis->start(target) = axis->coordinate(from) + distance;
    axis->coordinate(moved) = distance;
  }
  const bool moves = moved != Point{};
  if (moves && touching_) showScrollBars();
  if (moves) setVisiblePart(target);
  if (motion == Motion::stopping) {
    stopMovement();
  } else {
    updateSpeed(moved, milliseconds);
    previousExactPosition_ = exactPosition_;  // released content continues the motion from here
    exactPosition_ = {target.x, target.y};    // to here
  }
  updateScrollBars();
  if (moves) scrollPositionChange.dispatch(gui_.application.errors);
}

// Returns by how much this step changes the scroll position in this direction.
double ScrollController::allowedDistance(const Axis& axis, double step, double maxStep, Motion motion) const {
  if (!isEnabled(axis)) return 0;
  const Rectangle content = *contentRect(), visible = visiblePart();
  const double newPosition = axis.start(visible) + step;
  // `freeStep` moves content that springs back exactly to its end, even if that is only a small step.
  const bool endsExactlyAtEnd =
      newPosition == axis.start(content) || newPosition == axis.lastStart(content, visible);
  // Otherwise, released content ignores small steps, which brings it to rest.
  const bool isIgnored = motion != Motion::guided && std::abs(step) < smallestStep && !endsExactlyAtEnd;
  return isIgnored ? 0 : std::clamp(step, -maxStep, maxStep);
}

void ScrollController::updateSpeed(Point step, double milliseconds) {
  for (const Axis* axis : {&horizontal, &vertical}) {
    double& speed = axis->coordinate(speed_);
    const double latestSpeed = axis->coordinate(step) / milliseconds;
    speed = 0.5 * (latestSpeed + speed);  // smooths the speed
    if (std::abs(speed) < smallestSpeed) speed = 0;
  }
}

// Stops the content where it is drawn, which is at whole units, and forgets the fractions of its position.
void ScrollController::stopMovement() {
  endCoasting();
  speed_ = {};
}

// Continues from where the content is drawn, as if it had rested there.
void ScrollController::endCoasting() {
  previousExactPosition_ = scrollPosition();  // in whole units, without the fractions of `exactPosition_`
  exactPosition_ = previousExactPosition_;
}

// The bars

void ScrollController::updateScrollBars() {
  if (!verticalBar_) return;  // the bars don't exist yet while the content is being attached
  for (const auto& bar : {verticalBar_, horizontalBar_}) {
    if (bar->parent() != container_.get()) container_->addChild(bar);
  }
  const Rectangle content = *contentRect();
  verticalBar_->visible =
      verticalScrollingEnabled && displayVerticalScrollbar && content.height > visiblePart().height;
  horizontalBar_->visible =
      horizontalScrollingEnabled && displayHorizontalScrollbar && content.width > visiblePart().width;
  if (verticalBar_->visible) drawScrollBar(*verticalBar_, vertical, horizontal);
  if (horizontalBar_->visible) drawScrollBar(*horizontalBar_, horizontal, vertical);
}

// Returns the length of a scroll bar in units of the content. It shrinks while the content is beyond an end.
double ScrollController::scrollBarLength(const Axis& axis) const {
  const double visibleSize = axis.size(visiblePart()), contentSize = axis.size(*contentRect());
  const double length = std::max(shortestBar, visibleSize * visibleSize / contentSize);
  const double relative = relativePosition(axis), beyondEnd = std::max(-relative, relative - 1);
  return beyondEnd > 0 ? std::max(shortestBarBeyondEnd, length - visibleSize * beyondEnd) : length;
}

// `along` is the direction in which the bar scrolls, `across` the other one.
void ScrollController::drawScrollBar(runtime::Shape& bar, const Axis& along, const Axis& across) {
  // The bar is drawn in units of the content, and scaled like it.
  const double unscaledLength = scrollBarLength(along);
  const Point size = along.pointOf(unscaledLength, barThickness);
  bar.clear();
  bar.rectangle({0, 0, size.x, size.y}, 0xCCCCCC, /*alpha=*/0.5, /*cornerRadius=*/1);
  bar.scaleX = content_->scaleX;
  bar.scaleY = content_->scaleY;
  bar.color = content_->color;

  // It is placed at the right or lower edge of the viewport, in units of the container.
  const Rectangle viewport = containerViewport();
  const double length = unscaledLength * along.scale(bar), thickness = barThickness * across.scale(bar);
  const double distance = (along.size(viewport) - length) * std::clamp(relativePosition(along), 0.0, 1.0);
  const double edge = across.start(viewport) + across.size(viewport);
  bar.setPosition(along.pointOf(along.start(viewport) + distance, edge - thickness - barMargin));
}

void ScrollController::showScrollBars() {
  fadeDelay_.cancel();
  fading_.remove();
  verticalBar_->alpha = horizontalBar_->alpha = 1;
}

void ScrollController::hideScrollBars() {
  fadeDelay_ = runtime::DelayedCall(gui_.application.timers, fadeDelay, [this] {
    constexpr int fadeFrames = 5;
    fading_ = gui_.application.stage.frame.add([this, framesLeft = fadeFrames](double) mutable {
      --framesLeft;
      const double alpha = framesLeft * (1.0 / fadeFrames);
      for (const auto& bar : {verticalBar_, horizontalBar_}) bar->alpha = std::min(bar->alpha, alpha);
      if (framesLeft == 0) fading_.remove();
    });
  });
}

}  // namespace gui
