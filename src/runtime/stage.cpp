#include "runtime/stage.h"

#include <algorithm>
#include <ranges>

#include "runtime/keys.h"
#include "runtime/lists.h"

namespace runtime {

Stage::Stage(Errors& errors, int width, int height)
    : errors_(errors), width_(width), height_(height), block_(std::make_shared<char>()) {}

void Stage::resize(int width, int height) {
  const bool isMinimized = width <= 0 || height <= 0;
  const bool isUnchanged = width == width_ && height == height_;
  if (isMinimized || isUnchanged) return;
  width_ = width;
  height_ = height;
  resized.dispatch(errors_);
}

void Stage::setActive(bool active) {
  if (active == isActive_) return;
  isActive_ = active;
  Signal<>& signal = active ? activated : deactivated;
  signal.dispatch(errors_);
}

// Input

void Stage::press(Point position, int id) { waitingInput_.push_back({Input::press, position, id}); }
void Stage::move(Point position, int id) { waitingInput_.push_back({Input::move, position, id}); }
void Stage::release(Point position, int id) { waitingInput_.push_back({Input::release, position, id}); }
void Stage::leave() { waitingInput_.push_back({.kind = Input::leave}); }
void Stage::wheel(double delta) { waitingInput_.push_back({.kind = Input::wheel, .delta = delta}); }
void Stage::type(const std::string& text) { waitingInput_.push_back({.kind = Input::text, .typed = text}); }
void Stage::pressKey(int code, bool shift, bool control) {
  waitingInput_.push_back({.kind = Input::keyDown, .key = {code, shift, control}});
}

void Stage::releaseKey(int code, bool shift, bool control) {
  waitingInput_.push_back({.kind = Input::keyUp, .key = {code, shift, control}});
}

bool Stage::deliverInput() {
  bool hadPressOrRelease = false, isBackKeyUnhandled = false;
  while (!waitingInput_.empty()) {
    const Input::Kind kind = waitingInput_.front().kind;
    const bool isPressOrRelease = kind == Input::press || kind == Input::release;
    // Waits for the next turn, since code that checks the pointer once per turn would miss a quick tap.
    if (isPressOrRelease && hadPressOrRelease) break;
    if (isPressOrRelease) hadPressOrRelease = true;

    Input input = takeFirst(waitingInput_);
    if (kind == Input::keyDown) {
      keyDown.dispatch(errors_, input.key);
      if (input.key.code == keyBack && !input.key.canceled) isBackKeyUnhandled = true;
    } else if (kind == Input::keyUp) {
      keyUp.dispatch(errors_, input.key);
    } else if (kind == Input::text) {
      typed.dispatch(errors_, input.typed);
    } else {
      const Input* nextInput = waitingInput_.empty() ? nullptr : &waitingInput_.front();
      const bool isOutdated = kind == Input::move && nextInput && nextInput->kind == Input::move &&
                              nextInput->id == input.id;  // the same finger has moved on
      if (!isOutdated) deliverPointer(input);
    }
  }
  return isBackKeyUnhandled;
}

// The pointer is the finger or mouse that was pressed last, until it is released. While nothing is pressed,
// the mouse is the pointer. All other fingers only change `touches()`.
void Stage::deliverPointer(const Input& input) {
  updateTouches(input);
  if (isInputBlocked()) {
    setHovered(nullptr);
    pressedPointer_.reset();
    tapCandidates_.clear();
    return;
  }
  constexpr int mouseId = 0;
  const bool isPointer = input.id == pressedPointer_.value_or(mouseId);
  switch (input.kind) {
    case Input::press:
      if (pressedPointer_) endPreviousPress();  // another finger takes over
      pressedPointer_ = input.id;
      pressedAt_ = input.position;
      movePointerAndDispatch(PointerEvent::press, input.position);
      break;
    case Input::move:
      if (isPointer) movePointerAndDispatch(PointerEvent::move, input.position);
      break;
    case Input::release:
      if (input.id != pressedPointer_) return;  // isn't the pointer, or was pressed outside the window
      movePointerAndDispatch(PointerEvent::release, input.position);
      // A tap is a press and a release on the same object, without moving in between.
      if (DisplayObject* object = tappedObject(); object && !isInputBlocked()) {
        dispatchPointer(PointerEvent::tap, *object);
      }
      tapCandidates_.clear();
      pressedPointer_.reset();
      if (input.id != mouseId) setHovered(nullptr);  // a lifted finger isn't over any object
      break;
    case Input::wheel:
      movePointerAndDispatch(PointerEvent::wheel, pointerPosition_, input.delta);
      break;
    default:  // the mouse has left the window
      if (isPointer) setHovered(nullptr);
  }
}

void Stage::updateTouches(const Input& input) {
  const bool isDrag = input.kind == Input::move && touches_.contains(input.id);
  if (input.kind == Input::press || isDrag) touches_[input.id] = input.position;
  if (input.kind == Input::release) touches_.erase(input.id);
}

// Moves the pointer, which sends `over` and `out`, and then sends the event to the object that is under it.
void Stage::movePointerAndDispatch(PointerEvent::Kind kind, Point position, double delta) {
  pointerPosition_ = position;
  const bool isDragged = (position - pressedAt_).length() > tapTolerance();
  if (isDragged) tapCandidates_.clear();
  setHovered(hit(position));
  dispatchPointer(kind, objectUnderPointer(), delta);
}

// Called when another finger becomes the pointer. Objects that follow the previous one get its release now.
void Stage::endPreviousPress() {
  tapCandidates_.clear();
  dispatchPointer(PointerEvent::release, objectUnderPointer(), /*delta=*/0, /*isTakenOver=*/true);
}

// The innermost object that was pressed and is still under the pointer; null if there is none.
DisplayObject* Stage::tappedObject() const {
  for (DisplayObject* object : hovered_) {
    const auto isSame = [object](const auto& other) { return other.lock().get() == object; };
    if (std::ranges::any_of(tapCandidates_, isSame)) return object;
  }
  return nullptr;
}

static void eraseFrom(std::vector<std::weak_ptr<DisplayObject>>& objects, const DisplayObject& object) {
  std::erase_if(objects, [&](const auto& other) { return other.lock().get() == &object; });
}

// Moves the pointer into the target and its ancestors, and out of all other objects. Listeners may remove
// objects from the stage, which also removes them from `hovered_`. So each one is checked before its event.
void Stage::setHovered(DisplayObject* target) {
  std::vector<std::shared_ptr<DisplayObject>> newHovered;  // from the target to the stage's child
  for (DisplayObject* object = target; object && object != this; object = object->parent()) {
    newHovered.push_back(object->shared_from_this());
  }
  for (DisplayObject* object : std::vector(hovered_)) {
    const auto isSame = [object](const auto& other) { return other.get() == object; };
    const bool mustLeave = std::ranges::none_of(newHovered, isSame) && holds(hovered_, object);
    if (mustLeave) movePointerOutOf(*object);
  }
  // Enters parents before their children. `hovered_` begins with the innermost object.
  for (const auto& object : std::views::reverse(newHovered)) {
    const bool isEntered = !holds(hovered_, object.get()) && object->stage() == this;
    if (!isEntered) continue;
    hovered_.insert(hovered_.begin(), object.get());
    dispatchPointer(PointerEvent::over, *object);
  }
}

void Stage::movePointerOutOf(DisplayObject& object) {
  // Removes the weak pointer to an object that has left the stage. It mustn't outlive the module that created
  // the object, because destroying it runs code of the module.
  if (!object.stage()) eraseFrom(tapCandidates_, object);
  const bool wasHovered = std::erase(hovered_, &object) > 0;
  if (wasHovered) dispatchPointer(PointerEvent::out, object);
}

// Sends the event to `pointerFilter`, the target, its ancestors and the stage, until a listener stops it.
// `isTakenOver` marks a release that is sent because another finger has become the pointer.
void Stage::dispatchPointer(PointerEvent::Kind kind, DisplayObject& target, double delta, bool isTakenOver) {
  PointerEvent event{kind, pointerPosition_, delta, pressedPointer_.has_value(), &target, isTakenOver};
  const bool isOnlyForTarget = kind == PointerEvent::over || kind == PointerEvent::out;
  // The target and its ancestors. This is a copy, because listeners may change the tree.
  std::vector<std::shared_ptr<DisplayObject>> receivers;
  for (DisplayObject* object = &target; object && object != this; object = object->parent_) {
    receivers.push_back(object->shared_from_this());
    if (isOnlyForTarget) break;
  }
  // A press becomes a tap of one of these objects if the pointer is released without moving.
  const bool isPress = kind == PointerEvent::press;
  if (isPress) tapCandidates_.assign(receivers.begin(), receivers.end());

  pointerFilter.dispatch(errors_, event);
  if (event.stopped) return;
  std::size_t numReached = 0;
  while (numReached < receivers.size() && !event.stopped) {
    DisplayObject& receiver = *receivers[numReached];
    ++numReached;
    const bool hasSignals = receiver.signals_ != nullptr;  // otherwise `pointer` would create them
    if (hasSignals) receiver.pointer().dispatch(errors_, event);
  }
  if (isPress) {  // ancestors that it hasn't reached can't be tapped
    for (const auto& ancestor : std::views::drop(receivers, numReached)) eraseFrom(tapCandidates_, *ancestor);
  }
  if (!isOnlyForTarget && !event.stopped) pointer().dispatch(errors_, event);
}

bool Stage::showsHand() const {
  return std::any_of(hovered_.begin(), hovered_.end(), [](auto* object) { return object->handCursor; });
}

}  // namespace runtime
