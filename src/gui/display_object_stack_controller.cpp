#include "gui/display_object_stack_controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/easing.h"
#include "core/numbers.h"
#include "gui/blocker_widget.h"
#include "gui/gui.h"
#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

using runtime::Point;

namespace {

std::shared_ptr<runtime::Container> sharedPointerTo(runtime::Container& element) {
  return std::static_pointer_cast<runtime::Container>(element.shared_from_this());
}

// Does nothing if the callback is empty. Empties it before the call, which may set a new one.
void callOnce(DisplayObjectStackController::Callback& callback) {
  const auto call = std::exchange(callback, nullptr);
  if (call) call();
}

}  // namespace

DisplayObjectStackController::DisplayObjectStackController(Gui& gui, InterstitialEffect effect,
                                                           double duration, int layer, int tintLayer,
                                                           int contentLayer)
    : gui_(gui), effect_(effect), duration_(duration), layer_(layer), contentLayer_(contentLayer) {
  ASSERT(contentLayer == none || tintLayer != none, "a content layer needs a tint layer");
  if (tintLayer == none) return;
  darkBackground_ = std::make_shared<BlockerWidget>();
  darkBackground_->visible = false;
  gui.displayList.insert(*darkBackground_, tintLayer);
}

DisplayObjectStackController::~DisplayObjectStackController() {
  if (darkBackground_) gui_.displayList.remove(*darkBackground_);
}

void DisplayObjectStackController::show(Element& element, ViewCallbacks callbacks, double timescale) {
  ASSERT(!inTransition(), "a transition runs");
  ASSERT(objectOnTop() != &element, "it is shown already");
  const auto appearing = std::make_shared<StackElement>(sharedPointerTo(element), std::move(callbacks));
  callFill(appearing);

  const double lastTransitionTime = duration_ * timescale_;
  timescale_ = timescale;
  if (stack_.empty()) {
    // The last element may have been hidden in this very frame, and without a transition. Then players
    // haven't seen the stage without the dark background, so it stays dark instead of fading in again.
    const bool hasChangedInThisFrame = stateChangedAt_ == gui_.loop.clock.now();
    staysDark_ = lastTransitionTime == 0 && hasChangedInThisFrame;
    showDarkBackground();
  } else {
    coverTop();
  }
  appearing_ = appearing;
  element.touchableChildren = false;  // until the transition has ended
  startMotion(element, Motion::zoomIn);
  enterState(State::show);
}

// Begins to remove the top element from view, because another one is appearing above it.
void DisplayObjectStackController::coverTop() {
  const StackElementPtr top = stack_.back();
  top->activeHandlers.clear();  // `refill` activates them again when the element returns to the top
  covered_ = top->element;
  covered_->touchableChildren = false;
  startMotion(*covered_, Motion::slideOut);
}

void DisplayObjectStackController::replace(ViewCallbacks callbacks) {
  ASSERT(state_ == State::on, "there is nothing to replace");
  const StackElementPtr old = stack_.back();
  const auto replacement = std::make_shared<StackElement>(old->element, std::move(callbacks));
  endEntry(old);  // deactivates its click handlers and calls `on_end`

  // The element stays open, so the new entry also gets the old callbacks for its closing.
  for (const runtime::Done& done : old->onClosed) replacement->onClosed.push_back(done);
  old->onClosed.clear();
  replacement->clicks.merge(old->clicks);  // adds those of controls that have no new handler
  stack_.back() = replacement;

  gui_.application.errors.guard([&] { callFill(replacement); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == replacement;  // `fill` may have closed it
  if (!isStillOnTop) return;
  activateClicks(*replacement);
  callOnce(replacement->on_open);
}

void DisplayObjectStackController::hide(Callback onFinish, double timescale) {
  ASSERT(!inTransition(), "a transition runs");
  ASSERT(!stack_.empty(), "there is nothing to hide");
  timescale_ = timescale;
  disappearing_ = stack_.back();
  stack_.pop_back();
  endEntry(disappearing_);
  disappearing_->element->touchableChildren = false;

  const bool isLast = stack_.empty();
  if (isLast) {
    startMotion(*disappearing_->element, Motion::slideOut);
  } else {
    startMotion(*disappearing_->element, Motion::zoomOut);
    returning_ = stack_.back()->element;
    returning_->touchableChildren = false;  // until the transition has ended
    startMotion(*returning_, Motion::slideIn);
  }
  afterHide_ = std::move(onFinish);
  enterState(State::hide);
}

void DisplayObjectStackController::refill() {
  if (state_ != State::on) return;
  const StackElementPtr top = stack_.back();
  gui_.application.errors.guard([&] { callFill(top); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == top;  // `fill` may have closed it
  if (isStillOnTop) activateClicks(*top);
}

void DisplayObjectStackController::endCovered(const Element& element) {
  const int top = static_cast<int>(stack_.size()) - 1;
  for (int i = top - 1; i >= 0; --i) {
    const StackElementPtr covered = stack_[i];
    const bool isSearched = covered->element.get() == &element;
    if (!isSearched) continue;

    stack_.erase(stack_.begin() + i);
    endEntry(covered);
    for (const runtime::Done& done : covered->onClosed) done();
    return;
  }
}

// These functions call the callbacks of an entry. Each callback may end the entry.

// Calls the entry's `fill`. Until it returns, `addClickHandler` adds handlers to this entry.
void DisplayObjectStackController::callFill(const StackElementPtr& entry) {
  if (!entry->fill) return;
  // One `fill` may lead to that of another entry. After that, handlers are added to the first entry again.
  const StackElementPtr outer = beingFilled_;
  beingFilled_ = entry;
  try {
    entry->fill();
  } catch (...) {
    beingFilled_ = outer;
    throw;
  }
  beingFilled_ = outer;
}

// Makes the entry's controls react to clicks.
void DisplayObjectStackController::activateClicks(StackElement& entry) {
  for (const auto& [control, click] : entry.clicks) {
    entry.activeHandlers.insert_or_assign(control, ClickHandler(gui_, *control, click));
  }
}

// Called when the entry leaves the stack or is replaced.
void DisplayObjectStackController::endEntry(const StackElementPtr& entry) {
  entry->activeHandlers.clear();
  gui_.application.errors.guard([&] { callOnce(entry->on_end); });
}

// Called when a transition begins, and when it has ended.
void DisplayObjectStackController::enterState(State state) {
  state_ = state;
  stateChangedAt_ = gui_.loop.clock.now();  // transitions run on the game clock
  // How long players saw them is measured in real time, since the game clock runs fast after standby.
  const double realTime = gui_.application.clock->milliseconds();
  if (inTransition()) {
    transitionStartRealTime_ = realTime;
    update();  // completes the transition if its duration is 0
    return;
  }

  // Taps are ignored briefly after a transition, unless it was slow: then players saw the change coming.
  constexpr double slow = 400;  // milliseconds
  const bool wasSlow = realTime - transitionStartRealTime_ >= slow;
  if (darkBackground_ && !wasSlow) gui_.taps.pause();
}

void DisplayObjectStackController::waitInterstateFinish(Callback onReady) {
  const bool cancelsPrevious = !onReady;
  if (cancelsPrevious) {
    afterTransition_ = nullptr;
  } else if (inTransition()) {
    ASSERT(!afterTransition_, "somebody waits already");
    afterTransition_ = std::move(onReady);
  } else {
    onReady();
  }
}

void DisplayObjectStackController::update() {
  if (state_ != State::off) callOnTick();
  if (!inTransition()) return;

  const double progress = gui_.loop.clock.progress(stateChangedAt_, duration_ * timescale_);  // 0 to 1
  if (zooming_) applyMotion(*zooming_, progress);
  if (sliding_) applyMotion(*sliding_, progress);
  const bool isBackgroundFading = stack_.empty();  // the first element appears, or the last one disappears
  if (isBackgroundFading) fadeBackground(progress);
  if (progress < 1) return;

  zooming_.reset();
  sliding_.reset();
  if (state_ == State::show) {
    finishShow();
  } else {
    finishHide();
  }
}

// Calls the `on_tick` of an element that is appearing. If it has none, calls that of the stack's top element.
void DisplayObjectStackController::callOnTick() {
  StackElementPtr entry = appearing_;
  const bool hasTick = entry && entry->on_tick;
  if (!hasTick && !stack_.empty()) entry = stack_.back();
  if (entry && entry->on_tick) entry->on_tick();
}

// Called when the new top element has fully appeared. First ends the transition, and only then calls the
// callbacks, since each of them may begin the next transition.
void DisplayObjectStackController::finishShow() {
  const StackElementPtr shown = appearing_;
  gui_.displayList.changeOrder(*shown->element, layer_);  // so far, it was above the other elements
  shown->element->touchableChildren = true;
  stack_.push_back(shown);
  activateClicks(*shown);
  if (covered_) {
    const auto covered = std::exchange(covered_, nullptr);
    // Listeners of the covered element may call `objectOnTop`, which still needs `appearing_`.
    gui_.displayList.remove(*covered);
  }
  appearing_ = nullptr;
  enterState(State::on);
  callOnce(shown->on_open);
  callOnce(afterTransition_);
}

// Called when the old top element has disappeared. First ends the transition, and only then calls the
// callbacks, since each of them may begin the next transition.
void DisplayObjectStackController::finishHide() {
  // Local copies, because the next transition uses the same members
  const StackElementPtr hidden = std::exchange(disappearing_, nullptr);
  const Callback afterHide = std::exchange(afterHide_, nullptr);
  const auto returning = returning_;  // the new top element; null if the stack is empty now

  const bool staysVisible = hidden->element == returning;  // if the element was on the stack twice
  // Listeners of the hidden element may call `objectOnTop`, which still needs `returning_`.
  if (!staysVisible) gui_.displayList.remove(*hidden->element);

  if (returning) {
    gui_.displayList.changeOrder(*returning, layer_);
    returning->touchableChildren = true;
    returning_ = nullptr;
    enterState(State::on);
    refill();  // calls the `fill` of the returning element
  } else {
    hideDarkBackground();
    enterState(State::off);
  }

  // From here on, a callback may begin the next transition.
  if (afterHide) afterHide();
  for (const runtime::Done& done : hidden->onClosed) done();
  callOnce(afterTransition_);  // null if a transition that a callback has begun and completed has called it
}

DisplayObjectStackController::Element* DisplayObjectStackController::objectOnTop() const {
  if (state_ == State::show) return appearing_->element.get();
  if (state_ == State::hide) return returning_.get();  // null if the last element is disappearing
  return stack_.empty() ? nullptr : stack_.back()->element.get();
}

std::vector<DisplayObjectStackController::Element*> DisplayObjectStackController::objectsStack() const {
  std::vector<Element*> elements;
  for (const StackElementPtr& entry : stack_) elements.push_back(entry->element.get());
  return elements;
}

bool DisplayObjectStackController::hasObject(const Element& element) const {
  if (objectOnTop() == &element) return true;  // while it is appearing, it isn't in `stack_` yet
  for (const StackElementPtr& entry : stack_) {
    if (entry->element.get() == &element) return true;
  }
  return false;
}

DisplayObjectStackController::ViewCallbacks& DisplayObjectStackController::top() {
  ASSERT(state_ == State::on, "nothing is shown");
  return *stack_.back();
}

bool DisplayObjectStackController::addClickHandler(runtime::DisplayObject& control, Callback handler) {
  StackElementPtr entry = beingFilled_;
  if (!entry && state_ == State::on) entry = stack_.back();
  if (!entry) return false;
  const bool isInElement = entry->element->contains(control);
  if (!isInElement) return false;

  // `clicks` contains all handlers of an entry. They only react while they are also in `activeHandlers`, to
  // which `activateClicks` adds them after `fill`.
  if (!isFilling()) entry->activeHandlers.insert_or_assign(&control, ClickHandler(gui_, control, handler));
  entry->clicks.insert_or_assign(&control, std::move(handler));
  return true;
}

const ClickHandler* DisplayObjectStackController::findClickHandler(
    const runtime::DisplayObject& control) const {
  ASSERT(!stack_.empty(), "there is no element with handlers");
  const auto& handlers = stack_.back()->activeHandlers;
  const auto found = handlers.find(&control);
  return found == handlers.end() ? nullptr : &found->second;
}

// Transitions

// Begins to move the element. `update` then places it in each frame, until the transition ends.
void DisplayObjectStackController::startMotion(Element& element, Motion motion) {
  const bool appears = motion == Motion::zoomIn || motion == Motion::slideIn;
  const int zorder = appears ? layer_ + 1 : layer_;  // above the element that disappears
  gui_.displayList.insertOrReorder(element, zorder);

  const bool zooms = motion == Motion::zoomIn || motion == Motion::zoomOut;
  if (zooms) {
    zooming_ = makeMovingElement(element, motion);
  } else {
    sliding_ = makeMovingElement(element, motion);
  }
}

// Measures the element at the beginning of its motion.
DisplayObjectStackController::MovingElement DisplayObjectStackController::makeMovingElement(
    Element& element, Motion motion) const {
  const runtime::Matrix ownSpace;  // the identity matrix
  const runtime::Rectangle bounds = element.contentBounds(ownSpace).value_or(runtime::Rectangle{});
  // Elements normally begin at their origin, or left of it. One that begins right of it, such as at x = 50,
  // keeps this distance: it is shown 50 units right of the stage's middle.
  const double left = std::min(0.0, bounds.x);
  const double top = std::min(0.0, bounds.y);
  const Point size{bounds.width, bounds.height};
  const Point center{left + size.x / 2, top + size.y / 2};
  return {.element = sharedPointerTo(element), .motion = motion, .size = size, .center = center};
}

// Returns how the `fade` effect shows an element at a progress from 0 to 1. Such elements zoom in the middle
// of the stage, or slide between the middle (`cornerShare` 0) and the corner (1).
DisplayObjectStackController::Pose DisplayObjectStackController::poseInFade(Motion motion, double progress) {
  using namespace core::easing;
  const double scaling = std::min(1.0, back_out(progress));  // 0 to 1, without the curve's overshoot
  const auto scaleFromTo = [&](double start, double end) { return start + (end - start) * scaling; };
  const double opacity = circ_out(progress);
  switch (motion) {
    case Motion::zoomIn:
      return {.scale = scaleFromTo(1.35, 1), .alpha = opacity};
    case Motion::zoomOut:
      return {.scale = scaleFromTo(1, 1.35), .alpha = 1 - opacity};
    case Motion::slideIn:
      return {.scale = scaleFromTo(0.2, 1), .alpha = opacity, .cornerShare = expo_in(1 - progress)};
    default:  // slideOut
      return {.scale = scaleFromTo(1, 0.2), .alpha = 1 - opacity, .cornerShare = expo_out(progress)};
  }
}

// Places and scales the element for the progress of its motion, from 0 to 1.
void DisplayObjectStackController::applyMotion(const MovingElement& moving, double progress) const {
  if (effect_ == InterstitialEffect::instantSwap) return;  // the owner places the element
  Pose pose;  // without the fade effect: in its normal size, in the middle of the stage
  if (effect_ == InterstitialEffect::fade) {
    pose = poseInFade(moving.motion, progress);
    moving.element->alpha = pose.alpha;
  }

  const double stageWidth = gui_.application.stage.stageWidth();
  const double stageHeight = gui_.application.stage.stageHeight();
  // Elements take up at most 85% of the stage's width and 80% of its height.
  const double scaleForWidth = 0.85 * stageWidth / moving.size.x;
  const double scaleForHeight = 0.8 * stageHeight / moving.size.y;
  const double largestScale = std::min(scaleForWidth, scaleForHeight);
  const double scale = std::min(pose.scale * globalScale_, largestScale);
  moving.element->setScale(scale);

  const Point middle{stageWidth * 0.5, stageHeight * 0.5};
  const Point center = middle * (1 - pose.cornerShare);  // the top left corner is at (0, 0)
  moving.element->setPosition(center - moving.center * scale);
}

void DisplayObjectStackController::setGlobalScale(double scale) {
  globalScale_ = scale;
  if (state_ != State::on) return;
  // Scales and centres the element as if it had just finished appearing.
  const MovingElement moving = makeMovingElement(*stack_.back()->element, Motion::zoomIn);
  applyMotion(moving, /*progress=*/1);
}

// The darkened background. It contains a dark area and, on a large stage, a snapshot of the stage below that.

// Covers the stage with the background, which is still transparent. `setDarkness` then darkens it.
void DisplayObjectStackController::showDarkBackground() {
  if (!darkBackground_) return;
  const runtime::Stage& stage = gui_.application.stage;
  const int width = stage.stageWidth(), height = stage.stageHeight();
  darkBackground_->removeChildren();
  darkBackground_->setScale(1);  // `onResize` may have changed it
  const bool isLargeStage = width * height >= 1920 * 1080;
  if (isLargeStage && contentLayer_ != none) addSnapshot(width, height);

  const runtime::Rectangle wholeStage{0, 0, double(width), double(height)};
  darkBackground_->make<runtime::Shape>().rectangle(wholeStage, /*color=*/0x140900, /*alpha=*/0.8);
  darkBackground_->visible = true;
  setDarkness(0);
}

// Adds a picture of the stage in half its size. While the background fades, `setDarkness` shows it instead of
// the object whose z-order is `contentLayer_`, so that this object needn't be drawn in each frame.
void DisplayObjectStackController::addSnapshot(int stageWidth, int stageHeight) {
  const runtime::Matrix half{.a = 0.5, .d = 0.5};
  const runtime::Container& everything = gui_.displayList.container();
  const auto picture = gui_.application.draw(everything, stageWidth / 2, stageHeight / 2, half);
  const auto texture = std::make_shared<runtime::Texture>(picture, /*scale=*/0.5);  // shown in full size
  darkBackground_->make<runtime::Image>(texture).smoothing = false;
}

// Called while the first element appears or the last one disappears, with a progress from 0 to 1.
void DisplayObjectStackController::fadeBackground(double progress) {
  if (state_ == State::hide) {
    setDarkness(1 - progress);
  } else if (staysDark_) {
    setDarkness(1);
  } else {
    setDarkness(progress);
  }
}

// Sets how dark the background is, from 0 to 1. If there is a snapshot of the stage, it replaces the content
// while the dark colour fades in. So there are three phases:
//   0 to 0.15: the snapshot fades in above the content.
//   0.15 to 0.85: the content is hidden, and the dark colour fades in above the snapshot.
//   0.85 to 1: the content is visible again, and the snapshot fades out.
void DisplayObjectStackController::setDarkness(double strength) {
  if (!darkBackground_) return;
  double darkness = strength;
  const int numChildren = darkBackground_->numChildren();
  const bool hasSnapshot = numChildren > 1;
  if (hasSnapshot) {
    constexpr double startOfPhase2 = 0.15, startOfPhase3 = 0.85;
    const double fadeIn = core::remap_to_unit(strength, /*zeroAt=*/0, /*oneAt=*/startOfPhase2);
    const double fadeOut = core::remap_to_unit(strength, /*zeroAt=*/1, /*oneAt=*/startOfPhase3);
    runtime::DisplayObject& snapshot = darkBackground_->childAt(0);
    snapshot.alpha = core::discretize(std::min(fadeIn, fadeOut), 1. / 64);
    const bool isContentVisible = strength <= startOfPhase2 || strength >= startOfPhase3;
    gui_.displayList.getAtZOrder(contentLayer_)->visible = isContentVisible;
    darkness = core::remap_to_unit(strength, /*zeroAt=*/startOfPhase2, /*oneAt=*/startOfPhase3);
  }
  runtime::DisplayObject& darkArea = darkBackground_->childAt(numChildren - 1);
  darkArea.alpha = core::discretize(darkness, 1. / 32);  // in steps, so that slow fades change it less often
}

void DisplayObjectStackController::hideDarkBackground() {
  if (!darkBackground_) return;
  darkBackground_->removeChildren();
  darkBackground_->visible = false;
}

// Stretches the dark background over the whole stage.
void DisplayObjectStackController::onResize(int width, int height) {
  if (!darkBackground_ || !darkBackground_->visible) return;
  darkBackground_->setWidth(width);
  darkBackground_->setHeight(height);
}

}  // namespace gui
