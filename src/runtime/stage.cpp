#include "runtime/stage.h"

#include "runtime/keys.h"

namespace runtime {

Stage::Stage(Errors& errors, int width, int height)
    : errors_(errors),
      width_(width),
      height_(height),
      pointerTracker_(*this, errors),
      block_(std::make_shared<char>()) {}  // only the number of its users matters, see `blockInput`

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

void Stage::forget(DisplayObject& object) {
  pointerTracker_.moveOutOf(object);
  const bool hasFocus = focus.lock().get() == &object;
  if (hasFocus) focus.reset();
}

// Input

bool Stage::deliverInput() {
  bool hadPressOrRelease = false;
  bool isBackKeyUnhandled = false;
  while (std::optional<Input> input = takeNext(hadPressOrRelease)) {
    if (input->isPressOrRelease()) hadPressOrRelease = true;
    if (input->kind == Input::keyDown) {
      keyDown.dispatch(errors_, input->key);
      const bool isHandled = input->key.canceled;  // by a listener
      if (input->key.code == keyBack && !isHandled) isBackKeyUnhandled = true;
    } else if (input->kind == Input::keyUp) {
      keyUp.dispatch(errors_, input->key);
    } else if (input->kind == Input::text) {
      typed.dispatch(errors_, input->typed);
    } else {
      deliverPointer(*input);
    }
  }
  return isBackKeyUnhandled;
}

// Passes input of the mouse or a finger on to the pointer. While input is blocked, only `touches()` changes.
void Stage::deliverPointer(const Input& input) {
  updateTouches(input);
  if (isInputBlocked()) {
    pointerTracker_.cancelPress();
    return;
  }
  switch (input.kind) {
    case Input::press:
      pointerTracker_.press(input.position, input.id);
      break;
    case Input::move:
      pointerTracker_.move(input.position, input.id);
      break;
    case Input::release:
      pointerTracker_.release(input.position, input.id);
      break;
    case Input::wheel:
      pointerTracker_.turnWheel(input.delta);
      break;
    case Input::leave:
      pointerTracker_.leaveWindow();
      break;
    default:  // keys and text have nothing to do with the pointer
      break;
  }
}

// Keeps the positions of all pressed fingers, and of the mouse while it is pressed.
void Stage::updateTouches(const Input& input) {
  if (input.kind == Input::press) touches_[input.id] = input.position;
  if (input.kind == Input::release) touches_.erase(input.id);

  const bool isPressed = touches_.contains(input.id);  // the mouse can also move without being pressed
  if (input.kind == Input::move && isPressed) touches_[input.id] = input.position;
}

}  // namespace runtime
