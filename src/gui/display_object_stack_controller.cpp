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

std::shared_ptr<runtime::Container> hold(runtime::Container& element) {
  return std::static_pointer_cast<runtime::Container>(element.shared_from_this());
}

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
  const auto appearing = std::make_shared<StackElement>(hold(element), std::move(callbacks));
  callFill(appearing);

  const double lastTransitionTime = duration_ * timescale_;
  timescale_ = timescale;
  if (stack_.empty()) {
    // If the last element was hidden in this frame, without a transition, players haven't seen the stage
    // without the dark background. So it stays dark instead of fading in again.
    staysDark_ = lastTransitionTime == 0 && stateChangedAt_ == gui_.loop.clock.now();
    showDarkBackground();
  } else {
    stack_.back()->activeHandlers.clear();  // `refill` activates them when the element returns to the top
    covered_ = stack_.back()->element;
    covered_->touchableChildren = false;
    startMotion(*covered_, Motion::slideOut);
  }
  appearing_ = appearing;
  element.touchableChildren = false;
  startMotion(element, Motion::zoomIn);
  enterState(State::show);
}

void DisplayObjectStackController::replace(ViewCallbacks callbacks) {
  ASSERT(state_ == State::on, "there is nothing to replace");
  const StackElementPtr old = stack_.back();
  const auto replacement = std::make_shared<StackElement>(old->element, std::move(callbacks));
  endEntry(old);  // deactivates its click handlers and calls `on_end`

  // The element stays open, so the new entry also gets the old callbacks for its closing.
  replacement->on_closed.insert(replacement->on_closed.end(), old->on_closed.begin(), old->on_closed.end());
  old->on_closed.clear();
  replacement->clicks.merge(old->clicks);  // adds those of controls that have no new handler
  stack_.back() = replacement;

  gui_.application.errors.guard([&] { callFill(replacement); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == replacement;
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
  startMotion(*disappearing_->element, isLast ? Motion::slideOut : Motion::zoomOut);
  if (!isLast) {
    returning_ = stack_.back()->element;
    returning_->touchableChildren = false;
    startMotion(*returning_, Motion::slideIn);
  }
  afterHide_ = std::move(onFinish);
  enterState(State::hide);
}

void DisplayObjectStackController::refill() {
  if (state_ != State::on) return;
  const StackElementPtr top = stack_.back();
  gui_.application.errors.guard([&] { callFill(top); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == top;
  if (isStillOnTop) activateClicks(*top);
}

void DisplayObjectStackController::endCovered(const Element& element) {
  const int top = static_cast<int>(stack_.size()) - 1;
  for (int i = top - 1; i >= 0; --i) {
    const StackElementPtr covered = stack_[i];
    if (covered->element.get() != &element) continue;
    stack_.erase(stack_.begin() + i);
    endEntry(covered);
    const std::vector<runtime::Done> callbacks = std::exchange(covered->on_closed, {});
    for (const runtime::Done& done : callbacks) done();
    return;
  }
}

// These functions call the callbacks of an entry. Each callback may end the entry.

void DisplayObjectStackController::callFill(const StackElementPtr& entry) {
  if (!entry->fill) return;
  // The `fill` of one entry may cause that of another one. Afterwards, the outer one is being filled again.
  struct Restorer {
    StackElementPtr& beingFilled;
    const StackElementPtr outer;
    ~Restorer() { beingFilled = outer; }  // also runs if `fill` throws
  } const restorer{.beingFilled = beingFilled_, .outer = beingFilled_};
  beingFilled_ = entry;
  entry->fill();
}

void DisplayObjectStackController::activateClicks(StackElement& entry) {
  for (const auto& [control, click] : entry.clicks) {
    entry.activeHandlers.insert_or_assign(control, ClickHandler(gui_, *control, click));
  }
}

void DisplayObjectStackController::endEntry(const StackElementPtr& entry) {
  entry->activeHandlers.clear();
  const Callback on_end = std::exchange(entry->on_end, nullptr);
  if (on_end) gui_.application.errors.guard(on_end);
}

void DisplayObjectStackController::enterState(State state) {
  state_ = state;
  stateChangedAt_ = gui_.loop.clock.now();  // transitions run on the game clock
  // How long players saw them is measured in real time, since the game clock runs fast after standby.
  const double realTime = gui_.application.clock->milliseconds();
  if (inTransition()) {
    transitionStartRealTime_ = realTime;
    return update();
  }
  // Taps are ignored briefly after a transition, unless it was slow: then players saw the change coming.
  constexpr double slow = 400;  // milliseconds
  if (darkBackground_ && realTime - transitionStartRealTime_ < slow) gui_.pauseTaps();
}

void DisplayObjectStackController::waitInterstateFinish(Callback onReady) {
  if (onReady && !inTransition()) return onReady();
  ASSERT(!onReady || !afterTransition_, "somebody waits already");
  afterTransition_ = std::move(onReady);
}

void DisplayObjectStackController::update() {
  if (state_ != State::off) callOnTick();
  if (!inTransition()) return;

  const double progress = gui_.loop.clock.progress(stateChangedAt_, duration_ * timescale_);
  for (const auto& moving : {zooming_, sliding_}) {
    if (moving) applyMotion(*moving, progress);
  }
  const bool backgroundChanges = stack_.empty();  // the first element appears, or the last one disappears
  if (backgroundChanges && state_ == State::show) setDarkness(staysDark_ ? 1 : progress);
  if (backgroundChanges && state_ == State::hide) setDarkness(1 - progress);
  if (progress < 1) return;

  zooming_.reset();
  sliding_.reset();
  if (state_ == State::show) return finishShow();
  finishHide();
}

// Calls the `on_tick` of an element that is appearing, or if there is none, that of the stack's top element.
void DisplayObjectStackController::callOnTick() {
  StackElementPtr ticking;
  if (appearing_ && appearing_->on_tick) {
    ticking = appearing_;
  } else if (!stack_.empty()) {
    ticking = stack_.back();
  }
  if (ticking && ticking->on_tick) ticking->on_tick();
}

// The transition is complete before the callbacks are called, since each of them may begin the next one.
void DisplayObjectStackController::finishShow() {
  const StackElementPtr shown = appearing_;
  gui_.displayList.changeOrder(*shown->element, layer_);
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

// Removes the hidden element, and gives the one below its place. The transition is complete before the first
// callback, which is the `fill` of the returning element, since each callback may begin the next transition.
void DisplayObjectStackController::finishHide() {
  const StackElementPtr hidden = std::exchange(disappearing_, nullptr);
  const Callback afterHide = std::exchange(afterHide_, nullptr);
  const auto returning = returning_;  // keeps the element alive until all callbacks have returned
  const bool staysVisible = hidden->element == returning;  // if the element was on the stack twice
  // Listeners of the hidden element may call `objectOnTop`, which still needs `returning_`.
  if (!staysVisible) gui_.displayList.remove(*hidden->element);
  if (returning) {
    gui_.displayList.changeOrder(*returning, layer_);
    returning->touchableChildren = true;
    returning_ = nullptr;
    enterState(State::on);
    refill();
  } else {
    hideDarkBackground();
    enterState(State::off);
  }
  if (afterHide) afterHide();
  for (const runtime::Done& done : hidden->on_closed) done();
  callOnce(afterTransition_);  // null if a callback above has run a whole transition, which has called it
}

DisplayObjectStackController::Element* DisplayObjectStackController::objectOnTop() const {
  switch (state_) {
    case State::show:
      return appearing_->element.get();
    case State::hide:
      return returning_.get();
    default:
      return stack_.empty() ? nullptr : stack_.back()->element.get();
  }
}

std::vector<DisplayObjectStackController::Element*> DisplayObjectStackController::objectsStack() const {
  std::vector<Element*> elements;
  for (const StackElementPtr& entry : stack_) elements.push_back(entry->element.get());
  return elements;
}

bool DisplayObjectStackController::hasObject(const Element& element) const {
  // An element that is still appearing is on top, but not in `stack_` yet.
  return objectOnTop() == &element ||
         std::ranges::any_of(stack_, [&](const auto& entry) { return entry->element.get() == &element; });
}

DisplayObjectStackController::ViewCallbacks& DisplayObjectStackController::top() {
  ASSERT(state_ == State::on, "nothing is shown");
  return *stack_.back();
}

bool DisplayObjectStackController::addClickHandler(runtime::DisplayObject& control, Callback handler) {
  StackElementPtr entry = beingFilled_;
  if (!entry && state_ == State::on) entry = stack_.back();
  if (!entry || !entry->element->contains(control)) return false;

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

void DisplayObjectStackController::startMotion(Element& element, Motion motion) {
  const bool appears = motion == Motion::zoomIn || motion == Motion::slideIn;
  gui_.displayList.insertOrReorder(element, appears ? layer_ + 1 : layer_);
  const bool zooms = motion == Motion::zoomIn || motion == Motion::zoomOut;
  if (zooms) {
    zooming_ = makeMovingElement(element, motion);
  } else {
    sliding_ = makeMovingElement(element, motion);
  }
}

DisplayObjectStackController::MovingElement DisplayObjectStackController::makeMovingElement(
    Element& element, Motion motion) const {
  const runtime::Matrix ownSpace;  // the identity matrix
  const runtime::Rectangle bounds = element.contentBounds(ownSpace).value_or(runtime::Rectangle{});
  // The origin of a layout is inside its bounds. Only elements without a layout may begin right of or below
  // their origin. They keep that distance: one that begins at x = 50 is shown 50 pixels right of the middle.
  const double left = std::min(0.0, bounds.x), top = std::min(0.0, bounds.y);
  const Point center{left + bounds.width / 2, top + bounds.height / 2};
  return {
      .element = hold(element), .motion = motion, .size = {bounds.width, bounds.height}, .center = center};
}

// Fading elements zoom in the middle of the stage, or slide between it (`cornerShare` 0) and its corner (1).
DisplayObjectStackController::Pose DisplayObjectStackController::poseInFade(Motion motion, double progress) {
  using namespace core::easing;
  const double scaling = std::min(1.0, back_out(progress));  // 0 to 1, without the curve's overshoot
  const auto scaleFromTo = [&](double start, double end) { return start + (end - start) * scaling; };
  const double opacity = circ_out(progress);
  if (motion == Motion::zoomIn) return {.scale = scaleFromTo(1.35, 1), .alpha = opacity};
  if (motion == Motion::zoomOut) return {.scale = scaleFromTo(1, 1.35), .alpha = 1 - opacity};
  if (motion == Motion::slideIn) {
    return {.scale = scaleFromTo(0.2, 1), .alpha = opacity, .cornerShare = expo_in(1 - progress)};
  }
  return {.scale = scaleFromTo(1, 0.2), .alpha = 1 - opacity, .cornerShare = expo_out(progress)};
}

// Places and scales the element for the progress of its motion, from 0 to 1.
void DisplayObjectStackController::applyMotion(const MovingElement& moving, double progress) const {
  if (effect_ == InterstitialEffect::instantSwap) return;
  Pose pose;  // without the fade effect: in its normal size, in the middle of the stage
  if (effect_ == InterstitialEffect::fade) {
    pose = poseInFade(moving.motion, progress);
    moving.element->alpha = pose.alpha;
  }

  const Point stage{double(gui_.application.stage.stageWidth()),
                    double(gui_.application.stage.stageHeight())};
  // Elements take up at most 85% of the stage's width and 80% of its height.
  const double largestScale = std::min(0.85 * stage.x / moving.size.x, 0.8 * stage.y / moving.size.y);
  const double scale = std::min(pose.scale * globalScale_, largestScale);
  moving.element->setScale(scale);
  const Point middle = stage * 0.5;
  const Point center = middle * (1 - pose.cornerShare);  // the top left corner is at (0, 0)
  moving.element->setPosition(center - moving.center * scale);
}

void DisplayObjectStackController::setGlobalScale(double scale) {
  globalScale_ = scale;
  if (state_ != State::on) return;
  // Scales and centres the element as if it had just finished appearing.
  applyMotion(makeMovingElement(*stack_.back()->element, Motion::zoomIn), /*progress=*/1);
}

// The darkened background

void DisplayObjectStackController::showDarkBackground() {
  if (!darkBackground_) return;
  const runtime::Stage& stage = gui_.application.stage;
  const int width = stage.stageWidth(), height = stage.stageHeight();
  darkBackground_->removeChildren();
  darkBackground_->setScale(1);
  const bool isLargeStage = width * height >= 1920 * 1080;
  if (isLargeStage && contentLayer_ != none) {
    // A picture of the stage in half its size. While the background fades, `setDarkness` shows it instead of
    // the object whose z-order is `contentLayer_`, so that this object needn't be drawn in each frame.
    const runtime::Matrix half{0.5, 0, 0, 0.5, 0, 0};
    const auto picture = gui_.application.draw(gui_.displayList.container(), width / 2, height / 2, half);
    const auto texture = std::make_shared<runtime::Texture>(picture, /*scale=*/0.5);  // shown in full size
    darkBackground_->make<runtime::Image>(texture).smoothing = false;
  }
  darkBackground_->make<runtime::Shape>().rectangle({0, 0, double(width), double(height)}, 0x140900, 0.8);
  darkBackground_->visible = true;
  setDarkness(0);
}

// Sets how dark the background is, from 0 to 1. With a snapshot of the stage, there are three phases: up to
// `fadeStart` the snapshot fades in above the content; up to `fadeEnd` it replaces the content while the dark
// colour fades in; then the snapshot fades out, and the content is visible again.
void DisplayObjectStackController::setDarkness(double strength) {
  if (!darkBackground_) return;
  runtime::DisplayObject& darkColor = darkBackground_->childAt(darkBackground_->numChildren() - 1);
  double darkness = strength;
  const bool hasSnapshot = darkBackground_->numChildren() > 1;
  if (hasSnapshot) {
    runtime::DisplayObject& snapshot = darkBackground_->childAt(0);
    constexpr double fadeStart = 0.15, fadeEnd = 0.85;
    const double fadeIn = core::remap_to_unit(strength, /*zeroAt=*/0, /*oneAt=*/fadeStart);
    const double fadeOut = core::remap_to_unit(strength, /*zeroAt=*/1, /*oneAt=*/fadeEnd);
    snapshot.alpha = core::discretize(std::min(fadeIn, fadeOut), 1. / 64);
    const bool isContentVisible = strength <= fadeStart || strength >= fadeEnd;
    gui_.displayList.getAtZOrder(contentLayer_)->visible = isContentVisible;
    darkness = core::remap_to_unit(strength, fadeStart, fadeEnd);
  }
  darkColor.alpha = core::discretize(darkness, 1. / 32);  // in steps, so that slow fades change it less often
}

void DisplayObjectStackController::hideDarkBackground() {
  if (!darkBackground_) return;
  darkBackground_->removeChildren();
  darkBackground_->visible = false;
}

void DisplayObjectStackController::onResize(int width, int height) {
  if (!darkBackground_ || !darkBackground_->visible) return;
  darkBackground_->setWidth(width);
  darkBackground_->setHeight(height);
}

}  // namespace gui
