#include "battle/board/input.h"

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
  mouseX = static_cast<int>(event.position.x);
  mouseY = static_cast<int>(event.position.y);
  if (event.kind == runtime::PointerEvent::release) {
    mouseDown = false;
    mouseUp = mouseReleased = true;
  } else if (event.kind == runtime::PointerEvent::press ||
             (event.kind == runtime::PointerEvent::move && event.isDown)) {
    if (mouseDown) return;
    mouseDown = mousePressed = true;
    mouseUp = false;
  }
}

void Input::update() {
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

void PlayerInput::Update(double seconds) {
  constexpr double delayMax = 5, delayPerSecond = 25;  // a press that is held for 0.2 s is a drag
  const runtime::Point position{double(game_.input.mouseX), double(game_.input.mouseY)};
  MOUSE_DELTA = previous_ - position;
  previous_ = position;
  if (isBlocked || !game_.input.mouseDown || isTouched) {
    isDrag = false;
    clickDelay_ = 0;
  } else if (clickDelay_ < delayMax) {
    isDrag = false;
    clickDelay_ += seconds * delayPerSecond;
  } else {
    isDrag = true;
    game_.scene.SceneMoved(MOUSE_DELTA.x, MOUSE_DELTA.y);
  }
}

}  // namespace battle
