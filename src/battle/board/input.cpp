#include "battle/board/input.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "battle/board/scene.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

void Input::enable() {
  if (!listeners_.empty()) return;
  listeners_.push_back(game_.pointer().add([this](const runtime::PointerEvent& event) { touched(event); }));

  const bool areKeysUsed = game_.application.device.debug || game_.inConnectEmulationMode;
  if (!areKeysUsed) return;
  runtime::Stage& stage = game_.application.stage;
  listeners_.push_back(stage.keyDown.add([this](const auto& key) { setKeyDown(key.code, /*isDown=*/true); }));
  listeners_.push_back(stage.keyUp.add([this](const auto& key) { setKeyDown(key.code, /*isDown=*/false); }));
}

void Input::setKeyDown(int code, bool isDown) {
  const bool isKnown = code >= 0 && code < static_cast<int>(isKeyDown_.size());
  if (!isKnown || isKeyDown_[code] == isDown) return;  // held keys send repeated events
  isKeyDown_[code] = isDown;
  (isDown ? pressed_ : released_).push_back(code);
}

void Input::disable() { listeners_.clear(); }

// mouseDown and mouseUp are the pointer's state. mousePressed and mouseReleased are only true in the frame in
// which this state changes, since `update` resets them.
void Input::touched(const runtime::PointerEvent& event) {
  using runtime::PointerEvent;
  if (event.kind == PointerEvent::out) {
    // While a pressed pointer is outside the battle, it counts as neither down nor up.
    if (mouseDown) mouseDown = mouseUp = mousePressed = mouseReleased = false;
    return;
  }
  mouseX = static_cast<int>(event.position.x);
  mouseY = static_cast<int>(event.position.y);
  if (event.kind == PointerEvent::press) {
    isPressFromBattle_ = true;
    game_.playerInput.BeginPress(event.position);
  } else if (event.kind == PointerEvent::release) {
    isPressFromBattle_ = false;
    mouseDown = false;
    mouseUp = mouseReleased = true;
  }

  if (!event.isDown) isPressFromBattle_ = false;  // it may have been released outside the battle
  // True for a new press, and when a pointer that has left the battle returns while it is still pressed
  const bool isNewlyDown = isPressFromBattle_ && !mouseDown;
  if (isNewlyDown) {
    mouseDown = mousePressed = true;
    mouseUp = false;
  }
}

const std::map<int, runtime::Point>& Input::touches() const { return game_.application.stage.touches(); }
const runtime::Point* Input::touch() const {
  return touches().empty() ? nullptr : &touches().begin()->second;
}

void Input::update() {
  fingers.Update(touches());
  pressed_.clear();
  released_.clear();
  mousePressed = mouseReleased = false;
}

bool Input::check(int code) const {
  const bool isAnyKey = code < 0;
  if (isAnyKey) return runtime::holds(isKeyDown_, true);
  return code < static_cast<int>(isKeyDown_.size()) && isKeyDown_[code];
}

// A negative code stands for any key.
static bool containsKey(const std::vector<int>& codes, int code) {
  return code < 0 ? !codes.empty() : runtime::holds(codes, code);
}
bool Input::pressed(int code) const { return containsKey(pressed_, code); }
bool Input::released(int code) const { return containsKey(released_, code); }

bool Input::any(const std::string& group, bool (Input::*query)(int code) const) const {
  const auto found = groups_.find(group);
  if (found == groups_.end()) return false;
  return std::ranges::any_of(found->second, [&](int code) { return (this->*query)(code); });
}

void Input::clear() {
  isKeyDown_ = {};
  pressed_.clear();
  released_.clear();
}

void TwoFingerTracker::Update(const std::map<int, runtime::Point>& touches) {
  if (touches.size() != 2) {
    isZooming = isTracking_ = false;
    return;
  }
  const bool isNewGesture = !isTracking_;
  isTracking_ = true;
  previous = current;
  std::ranges::copy(touches | std::views::values, current.begin());
  if (isNewGesture) previous = current;  // begins without movement
}

// Taps and drags

void PlayerInput::BeginPress(runtime::Point place) {
  pressStart_ = previousPosition_ = place;
  touchesAtPressStart_ = game_.input.touches();
  heldSeconds_ = 0;
  isTap = true;
  isDrag = false;
}

bool PlayerInput::EndPress(runtime::Point place) {
  const bool couldBeTap = std::exchange(isTap, false);
  return couldBeTap && !hasMovedSincePress(place) && !hasAnyFingerMovedSincePress();
}

bool PlayerInput::hasMovedSincePress(runtime::Point place) const {
  return (place - pressStart_).length() > game_.application.stage.tapTolerance();
}

bool PlayerInput::hasAnyFingerMovedSincePress() const {
  const auto& currentTouches = game_.input.touches();
  return std::ranges::any_of(touchesAtPressStart_, [&](const auto& touch) {
    const auto& [finger, start] = touch;
    const auto current = currentTouches.find(finger);
    return current != currentTouches.end() &&
           (current->second - start).length() > game_.application.stage.tapTolerance();
  });
}

void PlayerInput::Update(double seconds) {
  constexpr double longestTap = 0.5;  // seconds; a longer press isn't a tap
  const runtime::Point position{double(game_.input.mouseX), double(game_.input.mouseY)};
  MOUSE_DELTA = previousPosition_ - position;  // from the new position to the previous one
  previousPosition_ = position;

  const bool isTouchingHud = isTouched;
  const bool canDrag = !isBlocked && !isTouchingHud && game_.input.mouseDown;
  isDrag = canDrag && (isDrag || hasMovedSincePress(position));
  heldSeconds_ += seconds;
  if (isDrag || heldSeconds_ >= longestTap || hasAnyFingerMovedSincePress()) isTap = false;
  if (isDrag) game_.scene.SceneMoved(MOUSE_DELTA.x, MOUSE_DELTA.y);  // pans the board
}

}  // namespace battle
