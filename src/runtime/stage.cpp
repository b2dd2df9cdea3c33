#include "runtime/stage.h"

#include <algorithm>

#include "runtime/lists.h"

namespace runtime {

Stage::Stage(Errors& errors, int width, int height)
    : resized(errors),
      frame(errors),
      touched(errors),
      pointerLeft(errors),
      keyDown(errors),
      keyUp(errors),
      width_(width),
      height_(height) {}

void Stage::resize(int width, int height) {
  if (width <= 0 || height <= 0 || (width == width_ && height == height_)) return;
  width_ = width;
  height_ = height;
  resized.dispatch();
}

void Stage::press(Point position, int id) { waiting_.push_back({Input::press, position, id}); }
void Stage::move(Point position, int id) { waiting_.push_back({Input::move, position, id}); }
void Stage::release(Point position, int id) { waiting_.push_back({Input::release, position, id}); }
void Stage::leave() { waiting_.push_back({Input::leave, {}, 0}); }
void Stage::key(int code, bool down) { waiting_.push_back({down ? Input::keyDown : Input::keyUp, {}, code}); }

void Stage::deliverInput() {
  std::vector<int> switched;  // touches that were pressed or released in this turn
  while (!waiting_.empty()) {
    const Input input = waiting_.front();
    if (input.kind == Input::press || input.kind == Input::release) {
      if (holds(switched, input.code)) break;
      switched.push_back(input.code);
    }
    waiting_.pop_front();
    if (input.kind <= Input::release) {
      change(input);
      continue;
    }
    tellTouches();
    if (input.kind == Input::leave) {
      std::erase_if(touches_, [](const Touch& touch) { return touch.phase == TouchPhase::hover; });
      pointerLeft.dispatch();
    } else {
      KeyEvent event{input.code};
      (input.kind == Input::keyDown ? keyDown : keyUp).dispatch(event);
    }
  }
  tellTouches();
}

// Several changes go into one event, as long as it can tell them all.
void Stage::change(const Input& input) {
  const auto find = [&] {
    return std::find_if(touches_.begin(), touches_.end(),
                        [&](const Touch& touch) { return touch.id == input.code; });
  };
  auto touch = find();
  const bool down =
      touch != touches_.end() && touch->phase != TouchPhase::hover && touch->phase != TouchPhase::ended;
  const TouchPhase phase = input.kind == Input::press     ? TouchPhase::began
                           : input.kind == Input::release ? TouchPhase::ended
                           : down                         ? TouchPhase::moved
                                                          : TouchPhase::hover;
  if (input.kind == Input::release && !down) return;  // it was pressed somewhere else

  if (holds(changed_, input.code)) {
    if (touch->phase == phase && input.kind == Input::move) {
      touch->position = input.position;
      return;
    }
    tellTouches();
    touch = find();
  }
  if (touch == touches_.end()) {
    touch = touches_.insert(touch, {input.code, phase, input.position, input.position});
  }
  touch->phase = phase;
  touch->previous = touch->position;
  touch->position = input.position;
  changed_.push_back(input.code);
}

void Stage::tellTouches() {
  if (changed_.empty()) return;
  changed_.clear();
  const TouchEvent event{touches_};
  std::erase_if(touches_, [](const Touch& touch) { return touch.phase == TouchPhase::ended; });
  for (Touch& touch : touches_) {
    if (touch.phase != TouchPhase::hover) touch.phase = TouchPhase::stationary;
    touch.previous = touch.position;
  }
  touched.dispatch(event);
}

}  // namespace runtime
