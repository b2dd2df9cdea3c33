#include "runtime/input_queue.h"

#include "runtime/lists.h"

namespace runtime {

void InputQueue::press(Point position, int id) { waiting_.push_back({Input::press, position, id}); }
void InputQueue::move(Point position, int id) { waiting_.push_back({Input::move, position, id}); }
void InputQueue::release(Point position, int id) { waiting_.push_back({Input::release, position, id}); }
void InputQueue::leave() { waiting_.push_back({.kind = Input::leave}); }
void InputQueue::wheel(double delta) { waiting_.push_back({.kind = Input::wheel, .delta = delta}); }
void InputQueue::type(const std::string& text) { waiting_.push_back({.kind = Input::text, .typed = text}); }
void InputQueue::pressKey(int code, bool shift, bool control) {
  waiting_.push_back({.kind = Input::keyDown, .key = {code, shift, control}});
}

void InputQueue::releaseKey(int code, bool shift, bool control) {
  waiting_.push_back({.kind = Input::keyUp, .key = {code, shift, control}});
}

std::optional<InputQueue::Input> InputQueue::takeNext(bool hadPressOrRelease) {
  while (!waiting_.empty()) {
    const bool mustWait = hadPressOrRelease && waiting_.front().isPressOrRelease();
    if (mustWait) return std::nullopt;
    Input input = takeFirst(waiting_);
    if (!isOutdated(input)) return input;
  }
  return std::nullopt;
}

// Whether the input is a move, and the same finger has moved again since.
bool InputQueue::isOutdated(const Input& input) const {
  if (input.kind != Input::move || waiting_.empty()) return false;
  const Input& nextInput = waiting_.front();
  return nextInput.kind == Input::move && nextInput.id == input.id;
}

}  // namespace runtime
