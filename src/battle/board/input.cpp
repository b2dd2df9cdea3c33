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
  runtime::Stage& stage = game_.application.stage;
  listeners_.push_back(game_.pointer().add([this](const runtime::PointerEvent& event) { touched(event); }));
  if (!game_.application.device.debug && !game_.inConnectEmulationMode) return;
  const auto listen = [this](auto& signal, bool down, std::vector<int>& changed) {
    listeners_.push_back(signal.add([this, down, &changed](const runtime::KeyEvent& key) {
      if (key.code < 0 || key.code >= static_cast<int>(down_.size()) || down_[key.code] == down) return;
      down_[key.code] = down;
      changed.push_back(key.code);
    }));
  };
  listen(stage.keyDown, true, pressed_);
  listen(stage.keyUp, false, released_);
}

void Input::disable() { listeners_.clear(); }

void Input::touched(const runtime::PointerEvent& event) {
  using runtime::PointerEvent;
  if (event.kind == PointerEvent::out) {
    if (mouseDown) mousePressed = mouseReleased = mouseDown = mouseUp = false;
    return;
  }
  mouseX = static_cast<int>(event.position.x);
  mouseY = static_cast<int>(event.position.y);
  if (event.kind == PointerEvent::press) {
    isOurs_ = true;
    game_.playerInput.BeginPress(event.position);
  } else if (event.kind == PointerEvent::release) {
    mouseDown = isOurs_ = false;
    mouseUp = mouseReleased = true;
  }
  isOurs_ = isOurs_ && event.isDown;
  if (!isOurs_ || mouseDown) return;
  mouseDown = mousePressed = true;  // also set when a pressed pointer returns to the stage
  mouseUp = false;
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
  if (code < 0) return runtime::holds(down_, true);
  return code < static_cast<int>(down_.size()) && down_[code];
}

static bool has(const std::vector<int>& codes, int code) {
  return code < 0 ? !codes.empty() : runtime::holds(codes, code);
}
bool Input::pressed(int code) const { return has(pressed_, code); }
bool Input::released(int code) const { return has(released_, code); }

bool Input::any(const std::string& group, bool (Input::*holds)(int code) const) const {
  const auto found = groups_.find(group);
  return found != groups_.end() && std::any_of(found->second.begin(), found->second.end(),
                                               [&](int code) { return (this->*holds)(code); });
}

void Input::clear() {
  down_ = {};
  pressed_.clear();
  released_.clear();
}

void TwoFingerTracker::Update(const std::map<int, runtime::Point>& touches) {
  if (touches.size() != 2) {
    isZooming = isTracking_ = false;
    return;
  }
  const bool isNew = !std::exchange(isTracking_, true);
  previous = current;
  std::ranges::copy(touches | std::views::values, current.begin());
  if (isNew) previous = current;  // a new gesture begins without movement
}

// Taps and drags

void PlayerInput::BeginPress(runtime::Point place) {
  start_ = previous_ = place;
  touches_ = game_.input.touches();
  held_ = 0;
  isTap = true;
  isDrag = false;
}

bool PlayerInput::EndPress(runtime::Point place) {
  return std::exchange(isTap, false) && !hasMoved(place) && !isPinch();
}

bool PlayerInput::hasMoved(runtime::Point place) const {
  return (place - start_).length() > game_.application.stage.tapTolerance();
}

bool PlayerInput::isPinch() const {
  const auto& now = game_.input.touches();
  return std::ranges::any_of(touches_, [&](const auto& touch) {
    const auto finger = now.find(touch.first);
    return finger != now.end() &&
           (finger->second - touch.second).length() > game_.application.stage.tapTolerance();
  });
}

void PlayerInput::Update(double seconds) {
  constexpr double longestTap = 0.5;  // seconds; a longer press isn't a tap
  const runtime::Point position{double(game_.input.mouseX), double(game_.input.mouseY)};
  MOUSE_DELTA = previous_ - position;
  previous_ = position;
  isDrag = !isBlocked && !isTouched && game_.input.mouseDown && (isDrag || hasMoved(position));
  held_ += seconds;
  if (isDrag || held_ >= longestTap || isPinch()) isTap = false;
  if (isDrag) game_.scene.SceneMoved(MOUSE_DELTA.x, MOUSE_DELTA.y);
}

}  // namespace battle
