#include "runtime/stage.h"

#include <algorithm>

#include "runtime/keys.h"
#include "runtime/lists.h"

namespace runtime {

Stage::Stage(Errors& errors, int width, int height)
    : errors_(errors), width_(width), height_(height), block_(std::make_shared<char>()) {}

void Stage::resize(int width, int height) {
  if (width <= 0 || height <= 0 || (width == width_ && height == height_)) return;
  width_ = width;
  height_ = height;
  resized.dispatch(errors_);
}

void Stage::setActive(bool active) {
  if (active == active_) return;
  active_ = active;
  (active ? activated : deactivated).dispatch(errors_);
}

// Input

void Stage::press(Point position, int id) { waiting_.push_back({Input::press, position, id}); }
void Stage::move(Point position, int id) { waiting_.push_back({Input::move, position, id}); }
void Stage::release(Point position, int id) { waiting_.push_back({Input::release, position, id}); }
void Stage::leave() { waiting_.push_back({.kind = Input::leave}); }
void Stage::wheel(double delta) { waiting_.push_back({.kind = Input::wheel, .delta = delta}); }
void Stage::type(const std::string& text) { waiting_.push_back({.kind = Input::text, .typed = text}); }
void Stage::pressKey(int code, bool shift, bool control) {
  waiting_.push_back({.kind = Input::keyDown, .key = {code, shift, control}});
}

void Stage::releaseKey(int code, bool shift, bool control) {
  waiting_.push_back({.kind = Input::keyUp, .key = {code, shift, control}});
}

bool Stage::deliverInput() {
  bool switched = false, leaves = false;
  while (!waiting_.empty()) {
    const bool switches = waiting_.front().kind == Input::press || waiting_.front().kind == Input::release;
    if (switches && switched) break;
    switched |= switches;
    Input input = takeFirst(waiting_);
    if (input.kind == Input::keyDown) {
      keyDown.dispatch(errors_, input.key);
      leaves |= input.key.code == keyBack && !input.key.canceled;
    } else if (input.kind == Input::keyUp) {
      keyUp.dispatch(errors_, input.key);
    } else if (input.kind == Input::text) {
      typed.dispatch(errors_, input.typed);
    } else {
      const bool isOvertaken = input.kind == Input::move && !waiting_.empty() &&
                               waiting_.front().kind == Input::move && waiting_.front().id == input.id;
      if (!isOvertaken) deliver(input);
    }
  }
  return leaves;
}

void Stage::deliver(const Input& input) {
  if (input.kind == Input::press || (input.kind == Input::move && touches_.contains(input.id))) {
    touches_[input.id] = input.position;
  } else if (input.kind == Input::release) {
    touches_.erase(input.id);
  }
  if (isInputBlocked()) {
    enter(nullptr);
    down_.reset();
    pressed_.clear();
    return;
  }
  constexpr int mouse = 0;
  const auto meet = [this](Point position) -> DisplayObject& {
    position_ = position;
    if ((position - pressedAt_).length() > tapTolerance()) pressed_.clear();
    enter(hit(position));
    return entered_.empty() ? *this : *entered_.front();
  };
  switch (input.kind) {
    case Input::press:
      if (down_) cutOff();
      down_ = input.id;
      dispatchPointer(PointerEvent::press, meet(pressedAt_ = input.position));
      break;
    case Input::move:
      if (input.id == down_.value_or(mouse)) dispatchPointer(PointerEvent::move, meet(input.position));
      break;
    case Input::release:
      if (input.id != down_) return;  // this finger isn't the pointer, or the press was outside the window
      dispatchPointer(PointerEvent::release, meet(input.position));
      if (DisplayObject* object = tapped(); object && !isInputBlocked())
        dispatchPointer(PointerEvent::tap, *object);
      pressed_.clear();
      down_.reset();
      if (input.id != mouse) enter(nullptr);
      break;
    case Input::wheel:
      dispatchPointer(PointerEvent::wheel, meet(position_), input.delta);
      break;
    default:
      if (down_.value_or(mouse) == mouse) enter(nullptr);
  }
}

void Stage::cutOff() {
  pressed_.clear();
  dispatchPointer(PointerEvent::release, entered_.empty() ? *this : *entered_.front(), 0, true);
}

// The innermost object that was pressed and is still under the pointer.
DisplayObject* Stage::tapped() const {
  const auto isPressed = [this](const DisplayObject* object) {
    return std::ranges::any_of(pressed_, [&](const auto& other) { return other.lock().get() == object; });
  };
  const auto found = std::ranges::find_if(entered_, isPressed);
  return found == entered_.end() ? nullptr : *found;
}

static void eraseFrom(std::vector<std::weak_ptr<DisplayObject>>& objects, const DisplayObject& object) {
  std::erase_if(objects, [&](const auto& other) { return other.lock().get() == &object; });
}

void Stage::enter(DisplayObject* target) {
  std::vector<std::shared_ptr<DisplayObject>> path;
  for (; target && target != this; target = target->parent()) path.push_back(target->shared_from_this());
  for (DisplayObject* object : std::vector(entered_)) {
    const bool stays =
        std::any_of(path.begin(), path.end(), [&](const auto& other) { return other.get() == object; });
    if (!stays && holds(entered_, object)) forget(*object);
  }
  for (auto object = path.rbegin(); object != path.rend(); ++object) {
    if (holds(entered_, object->get()) || (*object)->stage() != this) continue;
    entered_.insert(entered_.begin(), object->get());
    dispatchPointer(PointerEvent::over, **object);
  }
}

void Stage::forget(DisplayObject& object) {
  // Removes the weak pointer to an object that has left the stage. It mustn't outlive the module that created
  // the object, because it uses the module's code.
  if (!object.stage()) eraseFrom(pressed_, object);
  if (std::erase(entered_, &object) > 0) dispatchPointer(PointerEvent::out, object);
}

void Stage::dispatchPointer(PointerEvent::Kind kind, DisplayObject& target, double delta, bool isCutOff) {
  PointerEvent event{kind, position_, delta, down_.has_value(), &target, isCutOff};
  // The target and its ancestors. This is a copy, because listeners may change the tree.
  std::vector<std::shared_ptr<DisplayObject>> path;
  const bool rises = kind != PointerEvent::over && kind != PointerEvent::out;
  for (auto* object = &target; object && object != this; object = rises ? object->parent_ : nullptr) {
    path.push_back(object->shared_from_this());
  }
  if (kind == PointerEvent::press) pressed_.assign(path.begin(), path.end());
  pointerFilter.dispatch(errors_, event);
  for (std::size_t i = 0; i < path.size() && !event.stopped; ++i) {
    if (path[i]->signals_) path[i]->pointer().dispatch(errors_, event);
    if (kind != PointerEvent::press || !event.stopped) continue;
    for (std::size_t above = i + 1; above < path.size(); ++above) eraseFrom(pressed_, *path[above]);
  }
  if (rises && !event.stopped) pointer().dispatch(errors_, event);
}

bool Stage::showsHand() const {
  return std::any_of(entered_.begin(), entered_.end(), [](auto* object) { return object->handCursor; });
}

}  // namespace runtime
