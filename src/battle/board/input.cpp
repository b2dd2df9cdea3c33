#include "battle/board/input.h"

#include <iterator>

#include "battle/board/scene.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

void Input::enable() {
  const bool isEnabled = !listeners_.empty();
  if (isEnabled) return;
  const auto onPointer = [this](const runtime::PointerEvent& event) { touched(event); };
  listeners_.push_back(game_.pointer().add(onPointer));

  const bool areKeysUsed = game_.application.device.debug || game_.inConnectEmulationMode;
  if (!areKeysUsed) return;
  const auto onKeyDown = [this](const runtime::KeyEvent& key) { setKeyDown(key.code, /*isDown=*/true); };
  const auto onKeyUp = [this](const runtime::KeyEvent& key) { setKeyDown(key.code, /*isDown=*/false); };
  runtime::Stage& stage = game_.application.stage;
  listeners_.push_back(stage.keyDown.add(onKeyDown));
  listeners_.push_back(stage.keyUp.add(onKeyUp));
}

void Input::setKeyDown(int code, bool isDown) {
  const bool isKnown = code >= 0 && code < static_cast<int>(isKeyDown_.size());
  if (!isKnown) return;
  const bool isRepeated = isKeyDown_[code] == isDown;  // held keys send repeated events
  if (isRepeated) return;

  isKeyDown_[code] = isDown;
  if (isDown) {
    pressed_.push_back(code);
  } else {
    released_.push_back(code);
  }
}

void Input::disable() { listeners_.clear(); }

// Called for each pointer event of the battle. mouseDown and mouseUp are the pointer's state. mousePressed
// and mouseReleased are only true in the frame in which this state changes, since `update` resets them.
// While a pressed pointer is outside the battle, all four are false. If it comes back and is still pressed,
// this counts as a new press.
void Input::touched(const runtime::PointerEvent& event) {
  using runtime::PointerEvent;
  if (event.kind == PointerEvent::out) {
    if (mouseDown) forgetPointerState();
    return;
  }

  mouseX = static_cast<int>(event.position.x);
  mouseY = static_cast<int>(event.position.y);
  if (event.kind == PointerEvent::press) {
    isPressFromBattle_ = true;
    game_.playerInput.BeginPress(event.position);  // later tells taps from drags
  } else if (event.kind == PointerEvent::release) {
    isPressFromBattle_ = false;
    mouseDown = false;
    mouseUp = true;
    mouseReleased = true;
  }
  if (!event.isDown) isPressFromBattle_ = false;  // it may have been released outside the battle

  const bool isNewlyDown = isPressFromBattle_ && !mouseDown;
  if (isNewlyDown) {
    mouseDown = true;
    mousePressed = true;
    mouseUp = false;
  }
}

void Input::forgetPointerState() {
  mouseDown = mouseUp = false;
  mousePressed = mouseReleased = false;
}

const std::map<int, runtime::Point>& Input::touches() const { return game_.application.stage.touches(); }
const runtime::Point* Input::touch() const {
  if (touches().empty()) return nullptr;
  const auto& [finger, position] = *touches().begin();
  return &position;
}

void Input::update() {
  fingers.Update(touches());
  pressed_.clear();
  released_.clear();
  mousePressed = mouseReleased = false;
}

bool Input::check(int code) const {
  const bool isAnyKeyMeant = code < 0;
  if (isAnyKeyMeant) return runtime::holds(isKeyDown_, true);
  const bool isKnown = code < static_cast<int>(isKeyDown_.size());
  return isKnown && isKeyDown_[code];
}

static bool containsKey(const std::vector<int>& codes, int code) {
  const bool isAnyKeyMeant = code < 0;
  if (isAnyKeyMeant) return !codes.empty();
  return runtime::holds(codes, code);
}
bool Input::pressed(int code) const { return containsKey(pressed_, code); }
bool Input::released(int code) const { return containsKey(released_, code); }

bool Input::any(const std::string& group, bool (Input::*query)(int code) const) const {
  const auto found = groups_.find(group);
  if (found == groups_.end()) return false;
  const std::vector<int>& keysOfGroup = found->second;
  for (const int key : keysOfGroup) {
    const bool matches = (this->*query)(key);  // calls this member function, such as check(key)
    if (matches) return true;
  }
  return false;
}

void Input::clear() {
  isKeyDown_ = {};
  pressed_.clear();
  released_.clear();
}

// Called in each frame with the positions of all fingers.
void TwoFingerTracker::Update(const std::map<int, runtime::Point>& touches) {
  const bool areTwo = touches.size() == 2;
  if (!areTwo) {
    isZooming = isTracking_ = false;
    return;
  }

  previous = current;
  const auto first = touches.begin();
  const auto second = std::next(first);
  current = {first->second, second->second};
  const bool isNewGesture = !isTracking_;
  if (isNewGesture) previous = current;  // begins without movement
  isTracking_ = true;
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
  const bool couldBeTap = isTap;
  isTap = false;
  if (!couldBeTap) return false;
  return !hasMovedSincePress(place) && !hasAnyFingerMovedSincePress();
}

bool PlayerInput::hasMovedSincePress(runtime::Point place) const {
  const double distance = (place - pressStart_).length();
  return distance > game_.application.stage.tapTolerance();
}

bool PlayerInput::hasAnyFingerMovedSincePress() const {
  const std::map<int, runtime::Point>& currentTouches = game_.input.touches();
  for (const auto& [finger, start] : touchesAtPressStart_) {
    const auto current = currentTouches.find(finger);
    const bool isLifted = current == currentTouches.end();
    if (isLifted) continue;
    const double distance = (current->second - start).length();
    if (distance > game_.application.stage.tapTolerance()) return true;
  }
  return false;
}

// Called in each frame, unless panning is blocked.
void PlayerInput::Update(double seconds) {
  constexpr double longestTap = 0.5;  // seconds; a longer press isn't a tap
  const runtime::Point position{double(game_.input.mouseX), double(game_.input.mouseY)};
  MOUSE_DELTA = previousPosition_ - position;  // from the new position to the previous one
  previousPosition_ = position;

  const bool isTouchingHud = isTouched;
  const bool canDrag = !isBlocked && !isTouchingHud && game_.input.mouseDown;
  if (!canDrag) {
    isDrag = false;
  } else if (hasMovedSincePress(position)) {
    isDrag = true;  // and stays one, even if the pointer returns to its start
  }

  heldSeconds_ += seconds;
  const bool isTooLong = heldSeconds_ >= longestTap;
  if (isDrag || isTooLong || hasAnyFingerMovedSincePress()) isTap = false;
  if (isDrag) game_.scene.SceneMoved(MOUSE_DELTA.x, MOUSE_DELTA.y);  // pans the board
}

}  // namespace battle
