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
  tint_ = std::make_shared<BlockerWidget>();
  tint_->visible = false;
  gui.displayList.insert(*tint_, tintLayer);
}

DisplayObjectStackController::~DisplayObjectStackController() {
  if (tint_) gui_.displayList.remove(*tint_);
}

DisplayObjectStackController::StackElement::StackElement(std::shared_ptr<Element> content, Showing showing)
    : Showing(std::move(showing)), content(std::move(content)) {}

void DisplayObjectStackController::show(Element& element, Showing showing, double timescale) {
  ASSERT(!inTransition(), "a transition runs");
  ASSERT(objectOnTop() != &element, "it is shown already");
  const auto appearing = std::make_shared<StackElement>(hold(element), std::move(showing));
  callFill(appearing);

  // If the last element was hidden in this frame, and instantly, players haven't seen the stage without the
  // dark background. So it doesn't fade in again.
  const bool lastChangeWasInstant = duration_ * timescale_ == 0;  // `timescale_` is still the old one
  staysDark_ = lastChangeWasInstant && stateChangedAt_ == gui_.loop.clock.now();
  timescale_ = timescale;
  if (stack_.empty()) {
    raiseTint();
  } else {
    stack_.back()->activeHandlers.clear();  // `refill` enables them when the element returns to the top
    covered_ = stack_.back()->content;
    covered_->touchableChildren = false;
    startMotion(*covered_, Motion::slideOut);
  }
  appearing_ = appearing;
  element.touchableChildren = false;
  startMotion(element, Motion::zoomIn);
  enterState(State::show);
}

void DisplayObjectStackController::replace(Showing showing) {
  ASSERT(state_ == State::on, "there is nothing to replace");
  const Entry old = stack_.back();
  const auto replacement = std::make_shared<StackElement>(old->content, std::move(showing));
  endShowing(old);  // disables its click handlers and calls `on_end`

  // The element stays open, so the new showing also gets the old callbacks for its closing.
  replacement->on_closed.insert(replacement->on_closed.end(), old->on_closed.begin(), old->on_closed.end());
  old->on_closed.clear();
  replacement->clicks.merge(old->clicks);  // adds those of controls that have no new handler
  stack_.back() = replacement;

  gui_.application.errors.guard([&] { callFill(replacement); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == replacement;
  if (!isStillOnTop) return;
  enableClicks(*replacement);
  callOnce(replacement->on_open);
}

void DisplayObjectStackController::hide(Callback onFinish, double timescale) {
  ASSERT(!inTransition(), "a transition runs");
  ASSERT(!stack_.empty(), "there is nothing to hide");
  timescale_ = timescale;
  disappearing_ = stack_.back();
  stack_.pop_back();
  endShowing(disappearing_);
  disappearing_->content->touchableChildren = false;

  const bool isLast = stack_.empty();
  startMotion(*disappearing_->content, isLast ? Motion::slideOut : Motion::zoomOut);
  if (!isLast) {
    returning_ = stack_.back()->content;
    returning_->touchableChildren = false;
    startMotion(*returning_, Motion::slideIn);
  }
  onClose_ = std::move(onFinish);
  enterState(State::hide);
}

void DisplayObjectStackController::refill() {
  if (state_ != State::on) return;
  const Entry top = stack_.back();
  gui_.application.errors.guard([&] { callFill(top); });
  const bool isStillOnTop = !stack_.empty() && stack_.back() == top;
  if (isStillOnTop) enableClicks(*top);
}

void DisplayObjectStackController::endCovered(const Element& element) {
  const int top = static_cast<int>(stack_.size()) - 1;
  for (int i = top - 1; i >= 0; --i) {
    const Entry covered = stack_[i];
    if (covered->content.get() != &element) continue;
    stack_.erase(stack_.begin() + i);
    endShowing(covered);
    const std::vector<runtime::Done> callbacks = std::exchange(covered->on_closed, {});
    for (const runtime::Done& done : callbacks) done();
    return;
  }
}

// These functions call the callbacks of a showing. Each callback may end the showing.

void DisplayObjectStackController::callFill(const Entry& entry) {
  if (!entry->fill) return;
  // The `fill` of one showing may cause that of another one. Afterwards, the outer one is being filled again.
  struct Restorer {
    ~Restorer() { beingFilled = outer; }  // also runs if `fill` throws
    Entry& beingFilled;
    const Entry outer;
  } const restorer{beingFilled_, beingFilled_};
  beingFilled_ = entry;
  entry->fill();
}

void DisplayObjectStackController::enableClicks(StackElement& element) {
  for (const auto& [control, click] : element.clicks) {
    element.activeHandlers.insert_or_assign(control, ClickHandler(gui_, *control, click));
  }
}

void DisplayObjectStackController::endShowing(const Entry& entry) {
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
  if (tint_ && realTime - transitionStartRealTime_ < slow) gui_.pauseTaps();
}

void DisplayObjectStackController::waitInterstateFinish(Callback onReady) {
  if (onReady && !inTransition()) return onReady();
  ASSERT(!onReady || !onReady_, "somebody waits already");
  onReady_ = std::move(onReady);
}

void DisplayObjectStackController::update() {
  if (state_ != State::off) callOnTick();
  if (!inTransition()) return;

  const double progress = gui_.loop.clock.progress(stateChangedAt_, duration_ * timescale_);
  for (const auto& moving : {zooming_, sliding_}) {
    if (moving) pose(*moving, progress);
  }
  const bool tintChanges = stack_.empty();  // the first element appears, or the last one disappears
  if (tintChanges && state_ == State::show) updateTint(staysDark_ ? 1 : progress);
  if (tintChanges && state_ == State::hide) updateTint(1 - progress);
  if (progress < 1) return;

  zooming_.reset();
  sliding_.reset();
  if (state_ == State::show) {
    finishShow();
  } else {
    finishHide();
  }
}

// Calls the `on_tick` of an element that is appearing, or if there is none, that of the stack's top element.
void DisplayObjectStackController::callOnTick() {
  Entry ticking;
  if (appearing_ && appearing_->on_tick) {
    ticking = appearing_;
  } else if (!stack_.empty()) {
    ticking = stack_.back();
  }
  if (ticking && ticking->on_tick) ticking->on_tick();
}

// The transition is complete before the callbacks are called, since each of them may begin the next one.
void DisplayObjectStackController::finishShow() {
  const Entry shown = appearing_;
  gui_.displayList.changeOrder(*shown->content, layer_);
  shown->content->touchableChildren = true;
  stack_.push_back(shown);
  enableClicks(*shown);
  if (covered_) {
    const auto covered = std::exchange(covered_, nullptr);
    gui_.displayList.remove(*covered);
  }
  appearing_ = nullptr;  // not earlier, since listeners of the covered object may call `objectOnTop`
  enterState(State::on);
  callOnce(shown->on_open);
  callOnce(onReady_);
}

// Completes the transition before the first callback, in `refill`, since each may begin the next one.
void DisplayObjectStackController::finishHide() {
  const Entry hidden = std::exchange(disappearing_, nullptr);
  const Callback onClose = std::exchange(onClose_, nullptr);
  const auto returning = returning_;
  const bool staysVisible = hidden->content == returning;  // if the element was on the stack twice
  if (!staysVisible) gui_.displayList.remove(*hidden->content);
  if (returning) {
    gui_.displayList.changeOrder(*returning, layer_);
    returning->touchableChildren = true;
    returning_ = nullptr;  // not earlier, since listeners of the hidden object may call `objectOnTop`
    enterState(State::on);
    refill();
  } else {
    lowerTint();
    enterState(State::off);
  }
  if (onClose) onClose();
  for (const runtime::Done& done : hidden->on_closed) done();
  callOnce(onReady_);  // empty if a callback above has completed another transition, which has called it
}

DisplayObjectStackController::Element* DisplayObjectStackController::objectOnTop() const {
  switch (state_) {
    case State::show:
      return appearing_->content.get();
    case State::hide:
      return returning_.get();
    default:
      return stack_.empty() ? nullptr : stack_.back()->content.get();
  }
}

std::vector<DisplayObjectStackController::Element*> DisplayObjectStackController::objectsStack() const {
  std::vector<Element*> elements;
  for (const Entry& element : stack_) elements.push_back(element->content.get());
  return elements;
}

bool DisplayObjectStackController::hasObject(const Element& element) const {
  // An element that is still appearing is on top, but not in `stack_` yet.
  return objectOnTop() == &element ||
         std::ranges::any_of(stack_, [&](const Entry& other) { return other->content.get() == &element; });
}

DisplayObjectStackController::Showing& DisplayObjectStackController::top() {
  ASSERT(state_ == State::on, "nothing is shown");
  return *stack_.back();
}

bool DisplayObjectStackController::addClickHandler(runtime::DisplayObject& control, Callback handler) {
  Entry entry = beingFilled_;
  if (!entry && state_ == State::on) entry = stack_.back();
  if (!entry || !entry->content->contains(control)) return false;

  // While the element is being filled, its handlers aren't active yet. `enableClicks` then activates all of
  // `clicks` at the end.
  if (!beingFilled_) entry->activeHandlers.insert_or_assign(&control, ClickHandler(gui_, control, handler));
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
  const runtime::Rectangle bounds = element.contentBounds({}).value_or(runtime::Rectangle{});
  // Bounds that begin right of or below the origin are centred as if they began at the origin. This keeps the
  // distance: content that begins at x = 50 is shown 50 pixels right of the middle.
  const double left = std::min(0.0, bounds.x), top = std::min(0.0, bounds.y);
  const Point center{bounds.width / 2 + left, bounds.height / 2 + top};
  return {hold(element), motion, {bounds.width, bounds.height}, center};
}

// While elements fade, they zoom in the middle of the stage, or slide between its corner and the middle.
DisplayObjectStackController::Pose DisplayObjectStackController::poseInFade(Motion motion, double progress) {
  using namespace core::easing;
  const double scaling = std::min(1.0, back_out(progress));  // 0 to 1, without the curve's overshoot
  const auto scaleFromTo = [&](double start, double end) { return start + (end - start) * scaling; };
  const double opacity = circ_out(progress);
  if (motion == Motion::zoomIn) return {.scale = scaleFromTo(1.35, 1), .alpha = opacity};
  if (motion == Motion::zoomOut) return {.scale = scaleFromTo(1, 1.35), .alpha = 1 - opacity};
  if (motion == Motion::slideIn) {
    return {.scale = scaleFromTo(0.2, 1), .alpha = opacity, .wayFromCorner = 1 - expo_in(1 - progress)};
  }
  return {.scale = scaleFromTo(1, 0.2), .alpha = 1 - opacity, .wayFromCorner = 1 - expo_out(progress)};
}

// Places and scales the element for the progress of its motion, from 0 to 1.
void DisplayObjectStackController::pose(const MovingElement& moving, double progress) const {
  if (effect_ == InterstitialEffect::instantSwap) return;
  Pose pose;  // without the fade effect: in its normal size, in the middle of the stage
  if (effect_ == InterstitialEffect::fade) {
    pose = poseInFade(moving.motion, progress);
    moving.element->alpha = pose.alpha;
  }

  const Point stage{double(gui_.application.stage.stageWidth()),
                    double(gui_.application.stage.stageHeight())};
  const double largestScale = std::min(0.85 * stage.x / moving.size.x, 0.8 * stage.y / moving.size.y);
  const double scale = std::min(pose.scale * globalScale_, largestScale);
  moving.element->setScale(scale);
  moving.element->setPosition(stage * (0.5 * pose.wayFromCorner) - moving.center * scale);
}

void DisplayObjectStackController::setGlobalScale(double scale) {
  globalScale_ = scale;
  if (state_ != State::on) return;
  // Scales and centres the element as if it had just finished appearing.
  pose(makeMovingElement(*stack_.back()->content, Motion::zoomIn), /*progress=*/1);
}

// The darkened background

void DisplayObjectStackController::raiseTint() {
  if (!tint_) return;
  const runtime::Stage& stage = gui_.application.stage;
  const int width = stage.stageWidth(), height = stage.stageHeight();
  tint_->removeChildren();
  tint_->setScale(1);
  const bool isLargeStage = width * height >= 1920 * 1080;
  const bool needsSnapshot = contentLayer_ != none && isLargeStage;
  if (needsSnapshot) {
    // While the tint fades, `updateTint` shows this picture instead of the object at `contentLayer_`, which
    // needn't be drawn in each frame then. Half the size is enough behind the dark colour.
    const runtime::Matrix half{0.5, 0, 0, 0.5, 0, 0};
    const auto picture = gui_.application.draw(gui_.displayList.container(), width / 2, height / 2, half);
    auto& snapshot = tint_->make<runtime::Image>(std::make_shared<runtime::Texture>(picture, 0.5));
    snapshot.smoothing = false;
  }
  tint_->make<runtime::Shape>().rectangle({0, 0, double(width), double(height)}, 0x140900, 0.8);
  tint_->visible = true;
  updateTint(0);
}

// Sets how dark the background is, from 0 to 1. With a picture of the stage, there are three phases: up to
// `fadeStart` the picture fades in above the content; up to `fadeEnd` it replaces the content while the dark
// colour fades in; then the picture fades out, and the content is visible again.
void DisplayObjectStackController::updateTint(double strength) {
  if (!tint_) return;
  runtime::DisplayObject& darkColor = tint_->childAt(tint_->numChildren() - 1);
  double darkness = strength;
  const bool hasSnapshot = tint_->numChildren() > 1;
  if (hasSnapshot) {
    runtime::DisplayObject& snapshot = tint_->childAt(0);
    constexpr double fadeStart = 0.15, fadeEnd = 0.85;
    const double appeared = core::remap_to_unit(strength, 0, fadeStart);  // from 0 to 1 in the first phase
    const double remaining = core::remap_to_unit(strength, 1, fadeEnd);   // from 1 to 0 in the last phase
    snapshot.alpha = core::discretize(std::min(appeared, remaining), 1. / 64);
    const bool isContentVisible = strength <= fadeStart || strength >= fadeEnd;
    gui_.displayList.getAtZOrder(contentLayer_)->visible = isContentVisible;
    darkness = core::remap_to_unit(strength, fadeStart, fadeEnd);
  }
  darkColor.alpha = core::discretize(darkness, 1. / 32);
}

void DisplayObjectStackController::lowerTint() {
  if (!tint_) return;
  tint_->removeChildren();
  tint_->visible = false;
}

void DisplayObjectStackController::onResize(int width, int height) {
  if (!tint_ || !tint_->visible) return;
  tint_->setWidth(width);
  tint_->setHeight(height);
}

}  // namespace gui
