#include "gui/scroll_controller.h"

#include <algorithm>
#include <cmath>

#include "gui/gui.h"
#include "gui/scroll_bars.h"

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
constexpr double usualStepTime = 30;   // milliseconds, for the first step of content that was at rest

}  // namespace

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
  content_.emplace(content, container);
  // In this order, since a new viewport shows the start of the content rectangle
  setContentRect(contentRect);
  setContainerViewport(viewport);

  bars_ = std::make_unique<ScrollBars>(gui_.application, content, container);
  updateScrollBars();
  pointer_ = container.pointer().add([this](runtime::PointerEvent& event) { handlePointer(event); });
}

void ScrollController::removeScrollControll() {
  if (!content_) return;
  pointer_.remove();
  frames_.remove();
  bars_ = nullptr;
  content_->container().touchableChildren = true;  // false if the content is still moving, see `frameStep`
  content_.reset();
  animationTarget_.reset();
  isMovingToPage_ = false;
}

// Content and viewport

void ScrollController::contentHasChanged() {
  if (content_) content_->forgetChildrenBounds();
}

ScrollController::Rectangle ScrollController::contentBounds() const {
  return content_ ? content_->childrenBounds() : Rectangle{};
}

std::optional<ScrollController::Rectangle> ScrollController::contentRect() const {
  if (!content_) return std::nullopt;
  return content_->area();
}

ScrollController::Rectangle ScrollController::containerViewport() const {
  return content_ ? content_->viewport() : Rectangle{};
}

ScrollController::Point ScrollController::scrollPosition() const {
  return content_ ? content_->position() : Point{};
}

bool ScrollController::contentHeightFitsViewport() const {
  return content_ && content_->childrenBounds().height <= content_->visiblePart().height;
}

bool ScrollController::scrollingWithinContentArea() const {
  return content_ && !content_->isBeyondEnd(horizontalAxis) && !content_->isBeyondEnd(verticalAxis);
}

void ScrollController::setContentRect(const std::optional<Rectangle>& rect, bool animated) {
  if (!content_) return;
  content_->setArea(rect, contentScale_);
  if (animated) {
    // Content that is beyond an end now springs back.
    lastFrameTime_ = gui_.application.clock->milliseconds();
    listenToFrames();
    return;
  }
  const bool isScrolledTooFar = !content_->area().contains(scrollPosition());  // it has become shorter
  if (isScrolledTooFar) scrollToOrigin();
}

void ScrollController::setContainerViewport(const std::optional<Rectangle>& viewport) {
  if (!content_) return;
  const bool hasChanged = content_->setViewport(viewport);
  if (hasChanged) endCoasting();
}

// Scrolling

void ScrollController::scrollTo(Point position, bool animated) {
  if (!content_ || !content_->isClipped()) return;
  if (animated) {
    startAnimation(position);
    return;
  }
  content_->scrollTo(position);
  endCoasting();
  updateScrollBars();
}

// Begins to move the content to the target, which takes `animationTime`, or longer if it is far away.
void ScrollController::startAnimation(Point target) {
  const bool isAlreadyRunning = animationTarget_.has_value();  // then it continues from its exact position
  if (!isAlreadyRunning) exactPosition_ = scrollPosition();
  animationTarget_ = target;

  const Point way = target - exactPosition_;
  const double speedX = std::abs(way.x) / animationTime;
  const double speedY = std::abs(way.y) / animationTime;
  animationSpeed_ = {std::min(highestSpeed, speedX), std::min(highestSpeed, speedY)};
  lastFrameTime_ = gui_.application.clock->milliseconds();
  listenToFrames();
}

void ScrollController::scrollToOrigin(bool animated) {
  if (content_) scrollTo({content_->area().x, content_->area().y}, animated);
}

void ScrollController::scrollToTop(bool animated) {
  if (content_) scrollTo({scrollPosition().x, content_->area().y}, animated);
}

void ScrollController::scrollToLeft(bool animated) {
  if (content_) scrollTo({content_->area().x, scrollPosition().y}, animated);
}

void ScrollController::scrollToRight(bool animated) {
  if (!content_) return;
  const double x = content_->range(horizontalAxis).highest;
  scrollTo({x, scrollPosition().y}, animated);
}

void ScrollController::scrollToBottom(bool animated) {
  if (!content_) return;
  contentHasChanged();  // measures the content again
  const double y = content_->range(verticalAxis).highest;
  if (y >= 0) scrollTo({scrollPosition().x, y}, animated);  // otherwise the content is too short to scroll
}

void ScrollController::scrollToPage(int page, bool animated) {
  const bool isDirectionUnclear = horizontalScrollingEnabled == verticalScrollingEnabled;
  if (isDirectionUnclear) return;
  Point newPage = currentPage_;
  if (horizontalScrollingEnabled) {
    newPage.x = page;
  } else {
    newPage.y = page;
  }
  setCurrentPage(newPage, animated);
}

void ScrollController::setCurrentPage(Point page, bool animated) {
  if (!content_) return;
  if (page != currentPage_) {
    currentPage_ = page;
    pageChange.dispatch(gui_.application.errors);  // calls the listeners, and logs their errors
    if (!content_) return;                         // a listener has removed the content
  }

  const Rectangle content = content_->area();
  const Rectangle visible = content_->visiblePart();  // has the size of a page
  const double x = content.x + page.x * visible.width;
  const double y = content.y + page.y * visible.height;
  scrollTo({x, y}, animated);
}

// Called when the content is released. Moves it to a whole page.
void ScrollController::snapToPage() {
  if (isMovingToPage_ || !scrollingWithinContentArea()) return;
  isMovingToPage_ = true;
  setCurrentPage({pageAfterRelease(horizontalAxis), pageAfterRelease(verticalAxis)});
}

// Returns the number of the page to show when the player releases the content: the nearest one. If that is
// still the current page, but the content is moving, it is the next page in the direction of the motion.
double ScrollController::pageAfterRelease(const ScrollAxis& axis) const {
  const double pageSize = axis.size(content_->visiblePart());
  const double scrolled = axis.coordinate(scrollPosition()) - content_->range(axis).lowest;
  double nearest = 0;
  if (pageSize > 0) nearest = std::floor(scrolled / pageSize + 0.5);  // rounded

  const bool hasLeftPage = nearest != axis.coordinate(currentPage_);
  if (hasLeftPage) return nearest;
  const double speed = axis.coordinate(speed_);  // above 0 if later pages come into view
  if (speed > 0) return nearest + 1;
  if (speed < 0) return nearest - 1;
  return nearest;
}

// The pointer

// Called for each event of the pointer in the container.
void ScrollController::handlePointer(runtime::PointerEvent& event) {
  switch (event.kind) {
    case runtime::PointerEvent::press:
      if (!paused_) press(event.position);
      break;
    case runtime::PointerEvent::move:
      if (touchingScreen()) move(event.position);
      break;
    case runtime::PointerEvent::release:
    case runtime::PointerEvent::out:
      if (touchingScreen()) release(event.position);
      break;
    case runtime::PointerEvent::wheel:
      if (!gui_.mobile) turnWheel(event.delta);
      break;
    default:
      break;  // taps are handled by the list's items
  }
}

// Called when the player puts a finger on the content, or presses the mouse button.
void ScrollController::press(Point position) {
  if (isMovingToPage_) return;  // the content can't be dragged again before it has reached its page
  // On a phone, the content only scrolls when the finger has moved too far for a tap. With a mouse, the press
  // itself counts as a click, so each movement after it scrolls.
  touch_ = gui_.mobile ? Touch::mayBeTap : Touch::drag;
  lastPressTime_ = gui_.application.clock->milliseconds();
  finger_ = position;
  fingerAtLastStep_ = position;
  beginMotion();
}

// Called when the finger moves. The content doesn't move before it is clear that this is no tap.
void ScrollController::move(Point position) {
  if (touch_ == Touch::mayBeTap) {
    const Point way = position - finger_;  // from where the finger was pressed
    const double tolerance = gui_.application.stage.tapTolerance();
    if (way.length() <= tolerance) return;
    touch_ = Touch::drag;
    // Subtracts the tolerance, so that the content doesn't jump when it begins to follow the finger.
    fingerAtLastStep_ = finger_ + way * (tolerance / way.length());
  }
  hasPendingMove_ = true;  // `fingerStep` moves the content in the next frame
  finger_ = position;
}

// Called when the player lifts the finger. If the content is moving, it coasts in the next frames.
void ScrollController::release(Point position) {
  const bool wasDragged = touch_ == Touch::drag;
  touch_ = Touch::none;
  // The finger only moves the content in `frameStep`. A short touch may end before the next call of it.
  const bool hadNoFrame = lastPressTime_ > lastFrameTime_;
  const bool isSwipe = wasDragged && position != finger_;  // the finger still moves while it is lifted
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

// Called when the player turns the mouse wheel by `delta` steps, or scrolls with a touchpad.
void ScrollController::turnWheel(double delta) {
  if (!verticalScrollingEnabled || !inFreeScrollingState()) return;
  if (contentHeightFitsViewport()) return;  // there is nothing to scroll

  // Touchpads send small parts of a step. These add up, since released content only moves by whole units.
  pendingWheelDistance_ -= delta * wheelScrollingMagnitude;  // turning the wheel up scrolls to the start
  const double step = std::trunc(pendingWheelDistance_);
  if (step == 0) return;
  pendingWheelDistance_ -= step;

  // The content then coasts as if a finger had moved it by this step in the usual time.
  constexpr Point speedLimits{.x = highestSpeed, .y = 800};  // 800: practically unlimited
  moveBy({0, step}, usualStepTime, speedLimits, Motion::coasting);
  beginMotion();
}

// The motion

// Called when the player begins to scroll. If the content was at rest, its last frame is long ago, and the
// next step would seem very slow.
void ScrollController::beginMotion() {
  const bool wasAtRest = !frames_;
  if (wasAtRest) lastFrameTime_ = gui_.application.clock->milliseconds() - usualStepTime;
  listenToFrames();
}

// Calls `frameStep` in each frame from now on, until the content is at rest.
void ScrollController::listenToFrames() {
  if (!frames_) frames_ = gui_.application.stage.frame.add([this](double /*seconds*/) { frameStep(); });
}

// Moves the content by one step. Called in each frame until it is at rest.
void ScrollController::frameStep() {
  if (!content_ || !content_->isClipped()) return;
  const double now = gui_.application.clock->milliseconds();
  if (now == lastFrameTime_) return;
  // After a delayed frame, the next one can follow at once. With its real duration, a finger would seem too
  // fast. Coasting content would stop, since it ignores steps that are too small.
  constexpr double shortestTime = 16;
  const double passed = std::max(now - lastFrameTime_, shortestTime);
  lastFrameTime_ = now;
  if (animationTarget_) {
    animatedStep(passed);
  } else if (followsFinger()) {  // also if the finger has moved and was lifted since the last frame
    fingerStep(passed);
  } else {
    freeStep(passed);
  }
  if (!content_) return;  // a listener of `scrollPositionChange` has removed the content

  const bool isAtRest = speed_ == Point{};
  const bool isGuided = animationTarget_ || touchingScreen();  // `scrollTo` or a finger may move it again
  // Content beyond an end will still spring back.
  const bool hasFinished = isAtRest && !isGuided && scrollingWithinContentArea();
  if (hasFinished) {
    isMovingToPage_ = false;  // the page has been reached
    frames_.remove();
    bars_->hideScrollBars();
  }
  content_->container().touchableChildren = isAtRest;  // so that a drag doesn't click the items of a list
}

// Moves the content towards the target of `scrollTo`.
void ScrollController::animatedStep(double milliseconds) {
  const Point target{reachableTarget(horizontalAxis), reachableTarget(verticalAxis)};
  const Point remaining = target - exactPosition_;
  const bool hasArrived = std::abs(remaining.x) < smallestStep && std::abs(remaining.y) < smallestStep;
  if (hasArrived) {
    animationTarget_.reset();
    scrollTo(target);
    stopMovement();
  } else {
    // Moves by the whole remaining way, or as far as the animation's speed allows.
    moveBy(remaining, milliseconds, animationSpeed_, Motion::guided);
  }
}

// Returns the animation's target. An end of the content limits it, unless the content is already beyond that.
double ScrollController::reachableTarget(const ScrollAxis& axis) const {
  const auto [lowest, highest] = content_->range(axis);
  const double current = axis.coordinate(exactPosition_);
  double target = axis.coordinate(*animationTarget_);
  if (current >= lowest) target = std::max(target, lowest);
  if (current <= highest) target = std::min(target, highest);
  return target;
}

// Moves the content with the finger.
void ScrollController::fingerStep(double milliseconds) {
  Point step = content_->stepBetween(fingerAtLastStep_, finger_);
  if (content_->isBeyondEnd(horizontalAxis)) step.x *= dragFactorBeyondEnd;
  if (content_->isBeyondEnd(verticalAxis)) step.y *= dragFactorBeyondEnd;
  fingerAtLastStep_ = finger_;
  moveBy(step, milliseconds, {highestSpeed, highestSpeed}, Motion::guided);
  hasPendingMove_ = false;
}

// Moves released content, which coasts or springs back.
void ScrollController::freeStep(double milliseconds) {
  const Point drawnPosition = scrollPosition();
  Point step;
  Motion motion = Motion::coasting;
  for (const ScrollAxis* axis : {&horizontalAxis, &verticalAxis}) {
    const auto [lowest, highest] = content_->range(*axis);
    const double current = axis->coordinate(exactPosition_);
    double next = nextFreePosition(*axis, milliseconds);

    // Content that springs back stops at the end.
    const bool returnsToStart = current < lowest && next > lowest;
    const bool returnsToEnd = current > highest && next < highest;
    if (returnsToStart) next = lowest;
    if (returnsToEnd) next = highest;
    if (returnsToStart || returnsToEnd) motion = Motion::stopping;
    axis->coordinate(step) = next - axis->coordinate(drawnPosition);
  }
  moveBy(step, milliseconds, {highestSpeed, highestSpeed}, motion);
}

// Returns the next position of content that friction slows down and a spring pulls to its target. It is the
// solution `next` of these equations:
//   acceleration = -friction * nextSpeed - spring * (next - target)
//   nextSpeed = (next - current) * rate
//   acceleration = (nextSpeed - speed) * rate
static double nextPosition(double current, double speed, double milliseconds, double friction, double spring,
                           double target) {
  const double rate = 1 / milliseconds;
  const double dividend = current * (friction * rate + rate * rate) + speed * rate + spring * target;
  const double divisor = rate * rate + friction * rate + spring;
  return dividend / divisor;
}

// Returns where released content will be after this time. If it is beyond an end, a spring pulls it back.
double ScrollController::nextFreePosition(const ScrollAxis& axis, double milliseconds) const {
  const double current = axis.coordinate(exactPosition_);
  const double speed = axis.coordinate(speedOfLastStep_);
  if (!content_->isBeyondEnd(axis)) {
    return nextPosition(current, speed, milliseconds, freeFriction, /*spring=*/0, /*target=*/0);
  }

  // The spring's target is a bit inside the end, so that the content really returns.
  const auto [lowest, highest] = content_->range(axis);
  const bool isBeforeStart = content_->relativePosition(axis) < 0;
  const double target = isBeforeStart ? lowest + springDepth : highest - springDepth;
  return nextPosition(current, speed, milliseconds, endFriction, endSpring, target);
}

// Scrolls by this step. `milliseconds` is the time since the last step.
void ScrollController::moveBy(Point step, double milliseconds, Point highestSpeeds, Motion motion) {
  // The content is drawn at whole units. While a finger or an animation guides it, its exact position is
  // used, so that even a slow motion adds up to whole units.
  const Point start = motion == Motion::guided ? exactPosition_ : scrollPosition();
  const Point longestStep = highestSpeeds * milliseconds;
  const Point moved{allowedDistance(horizontalAxis, step.x, longestStep.x, motion),
                    allowedDistance(verticalAxis, step.y, longestStep.y, motion)};
  const Point newPosition = start + moved;
  const bool moves = moved != Point{};
  if (moves) {
    if (touchingScreen()) bars_->showScrollBars();
    content_->scrollTo(newPosition);
  }

  if (motion == Motion::stopping) {
    stopMovement();
  } else {
    updateSpeed(moved, milliseconds);
    Point distance = newPosition - exactPosition_;
    // Content that ignores a small step only loses the fraction of its position, which is no motion.
    if (moved.x == 0) distance.x = 0;
    if (moved.y == 0) distance.y = 0;
    speedOfLastStep_ = distance * (1 / milliseconds);
    exactPosition_ = newPosition;
  }
  updateScrollBars();
  if (moves) scrollPositionChange.dispatch(gui_.application.errors);
}

// Returns how much of the step the content really moves in this direction: not more than `longestStep`, and
// not at all if scrolling is disabled or the step is tiny.
double ScrollController::allowedDistance(const ScrollAxis& axis, double step, double longestStep,
                                         Motion motion) const {
  const bool isEnabled = &axis == &verticalAxis ? verticalScrollingEnabled : horizontalScrollingEnabled;
  if (!isEnabled) return 0;
  const bool isSmall = std::abs(step) < smallestStep;
  if (isSmall && motion != Motion::guided) {
    // Released content ignores small steps, which brings it to rest. But `freeStep` moves content that
    // springs back exactly to its end, even if that is only a small step.
    const auto [lowest, highest] = content_->range(axis);
    const double newPosition = axis.coordinate(scrollPosition()) + step;
    const bool endsAtAnEnd = newPosition == lowest || newPosition == highest;
    if (!endsAtAnEnd) return 0;
  }
  return std::clamp(step, -longestStep, longestStep);
}

// Called after each step of the content.
void ScrollController::updateSpeed(Point step, double milliseconds) {
  for (const ScrollAxis* axis : {&horizontalAxis, &verticalAxis}) {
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
  exactPosition_ = scrollPosition();  // in whole units, without the former fractions
  speedOfLastStep_ = {};
}

void ScrollController::updateScrollBars() {
  if (!bars_) return;  // `addScrollControl` hasn't created them yet
  const Rectangle content = content_->area();
  const Rectangle visible = content_->visiblePart();
  std::optional<ScrollBars::Extent> verticalBar, horizontalBar;  // not set if there is no need for a bar
  if (verticalScrollingEnabled && displayVerticalScrollbar && content.height > visible.height) {
    verticalBar = {content.height, visible.height, content_->relativePosition(verticalAxis)};
  }
  if (horizontalScrollingEnabled && displayHorizontalScrollbar && content.width > visible.width) {
    horizontalBar = {content.width, visible.width, content_->relativePosition(horizontalAxis)};
  }
  bars_->update(content_->viewport(), verticalBar, horizontalBar);
}

}  // namespace gui
