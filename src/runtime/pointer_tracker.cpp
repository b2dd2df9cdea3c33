#include "runtime/pointer_tracker.h"

#include <algorithm>
#include <ranges>

#include "runtime/lists.h"
#include "runtime/stage.h"

namespace runtime {

static constexpr int mouseId = 0;

DisplayObject* PointerTracker::mouseactiveObject() const {
  return hovered_.empty() ? nullptr : hovered_.front();
}

bool PointerTracker::showsHand() const {
  for (const DisplayObject* object : hovered_) {
    if (object->handCursor) return true;
  }
  return false;
}

static void eraseFrom(std::vector<std::weak_ptr<DisplayObject>>& objects, const DisplayObject& object) {
  std::erase_if(objects, [&](const auto& other) { return other.lock().get() == &object; });
}

// Input

void PointerTracker::press(Point position, int id) {
  if (pressedId_) endPreviousPress();  // another finger becomes the pointer
  pressedId_ = id;
  pressedAt_ = position;
  moveTo(position);

  DisplayObject& target = objectUnderPointer();
  const Objects pressed = withAncestors(&target);
  tapCandidates_.assign(pressed.begin(), pressed.end());
  // A listener may stop the press. Then the ancestors that it hasn't reached can't be tapped.
  const Objects notReached = send(newEvent(PointerEvent::press, target));
  for (const auto& object : notReached) eraseFrom(tapCandidates_, *object);
}

void PointerTracker::move(Point position, int id) {
  // While nothing is pressed, the mouse is the pointer.
  const int pointerId = pressedId_.value_or(mouseId);
  if (id != pointerId) return;
  moveTo(position);
  send(newEvent(PointerEvent::move, objectUnderPointer()));
}

void PointerTracker::release(Point position, int id) {
  if (id != pressedId_) return;  // isn't the pointer, or was pressed outside the window
  moveTo(position);
  send(newEvent(PointerEvent::release, objectUnderPointer()));
  tap();

  tapCandidates_.clear();
  pressedId_.reset();
  const bool isFinger = id != mouseId;
  if (isFinger) setHovered(nullptr);  // a lifted finger isn't over any object
}

void PointerTracker::turnWheel(double delta) {
  moveTo(position_);  // the objects under the pointer may have changed
  PointerEvent event = newEvent(PointerEvent::wheel, objectUnderPointer());
  event.delta = delta;
  send(event);
}

void PointerTracker::leaveWindow() {
  const int pointerId = pressedId_.value_or(mouseId);
  if (pointerId == mouseId) setHovered(nullptr);
}

void PointerTracker::cancelPress() {
  setHovered(nullptr);
  pressedId_.reset();
  tapCandidates_.clear();
}

// Moves the pointer, which sends `over` and `out`.
void PointerTracker::moveTo(Point position) {
  position_ = position;
  const double distance = (position - pressedAt_).length();
  const bool isDragged = distance > stage_.tapTolerance();
  if (isDragged) tapCandidates_.clear();  // the release won't be a tap
  setHovered(stage_.hit(position));
}

// Called when another finger becomes the pointer. Objects that follow the previous one get its release now.
void PointerTracker::endPreviousPress() {
  tapCandidates_.clear();
  PointerEvent event = newEvent(PointerEvent::release, objectUnderPointer());
  event.isTakenOver = true;
  send(event);
}

// Called after a release. A tap is a press and a release on the same object, without moving in between.
void PointerTracker::tap() {
  DisplayObject* object = tappedObject();
  if (!object) return;
  if (stage_.isInputBlocked()) return;  // a listener of the release may have blocked it
  send(newEvent(PointerEvent::tap, *object));
}

// Whether the list contains the object.
static bool isAmong(const std::vector<std::weak_ptr<DisplayObject>>& objects, const DisplayObject* object) {
  const auto isSame = [object](const auto& other) { return other.lock().get() == object; };
  return std::ranges::any_of(objects, isSame);
}

// The innermost object that was pressed and is still under the pointer; null if there is none.
DisplayObject* PointerTracker::tappedObject() const {
  for (DisplayObject* object : hovered_) {
    if (isAmong(tapCandidates_, object)) return object;
  }
  return nullptr;
}

// The objects under the pointer

// Moves the pointer into the target and its ancestors, and out of all other objects. A null target means that
// it is over no object. Listeners may remove objects from the stage, which also removes them from `hovered_`.
// So each object is checked before its event.
void PointerTracker::setHovered(DisplayObject* target) {
  const Objects newHovered = withAncestors(target);

  const std::vector<DisplayObject*> oldHovered = hovered_;
  for (DisplayObject* object : oldHovered) {
    const auto isSame = [object](const auto& other) { return other.get() == object; };
    const bool isStillHovered = std::ranges::any_of(newHovered, isSame);
    if (!isStillHovered && holds(hovered_, object)) moveOutOf(*object);
  }

  // Enters parents before their children.
  for (const auto& object : std::views::reverse(newHovered)) {
    const bool wasHovered = holds(hovered_, object.get());
    const bool isOnStage = object->stage() == &stage_;
    if (wasHovered || !isOnStage) continue;
    hovered_.insert(hovered_.begin(), object.get());  // the list begins with the innermost object
    sendOnlyToTarget(newEvent(PointerEvent::over, *object));
  }
}

void PointerTracker::moveOutOf(DisplayObject& object) {
  // Removes the weak pointer to an object that has left the stage. It mustn't outlive the module that created
  // the object, because destroying it runs code of the module.
  const bool hasLeftStage = !object.stage();
  if (hasLeftStage) eraseFrom(tapCandidates_, object);

  const bool wasHovered = std::erase(hovered_, &object) > 0;
  if (wasHovered) sendOnlyToTarget(newEvent(PointerEvent::out, object));
}

// Returns the object and its ancestors, without the stage. For null, the list is empty.
PointerTracker::Objects PointerTracker::withAncestors(DisplayObject* object) const {
  Objects objects;
  while (object && object != &stage_) {
    objects.push_back(object->shared_from_this());
    object = object->parent();
  }
  return objects;
}

DisplayObject& PointerTracker::objectUnderPointer() const {
  DisplayObject* object = mouseactiveObject();
  return object ? *object : stage_;
}

// Events

PointerEvent PointerTracker::newEvent(PointerEvent::Kind kind, DisplayObject& target) const {
  const bool isDown = pressedId_.has_value();
  return {.kind = kind, .position = position_, .isDown = isDown, .target = &target};
}

// Sends the event to `pointerFilter`, the target, its ancestors and the stage, until a listener stops it.
// Returns the ancestors that it hasn't reached because the target or another ancestor has stopped it.
PointerTracker::Objects PointerTracker::send(PointerEvent event) {
  // Collected before the first listener is called, since listeners may change the tree.
  const Objects receivers = withAncestors(event.target);
  stage_.pointerFilter.dispatch(errors_, event);
  if (event.stopped) return {};

  for (auto receiver = receivers.begin(); receiver != receivers.end(); ++receiver) {
    callListeners(**receiver, event);
    if (event.stopped) return Objects(std::next(receiver), receivers.end());
  }
  stage_.pointer().dispatch(errors_, event);
  return {};
}

// Sends an event that ancestors don't get: `over` or `out`.
void PointerTracker::sendOnlyToTarget(PointerEvent event) {
  const auto target = event.target->shared_from_this();  // keeps it alive, since a listener may remove it
  stage_.pointerFilter.dispatch(errors_, event);
  if (!event.stopped) callListeners(*target, event);
}

void PointerTracker::callListeners(DisplayObject& object, PointerEvent& event) {
  const bool hasSignals = object.signals_ != nullptr;
  if (!hasSignals) return;  // it has no listeners, and `pointer` would create the signals
  object.pointer().dispatch(errors_, event);
}

}  // namespace runtime
