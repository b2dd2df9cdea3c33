#include "battle/board/input.h"

#include <iterator>

#include "battle/board/player_input.h"
#include "battle/game.h"

namespace battle {

void Input::enable() {
  const bool isEnabled = !listeners_.empty();
  if (isEnabled) return;
  const auto onPointer = [this](const runtime::PointerEvent& event) { touched(event); };
  listeners_.push_back(game_.pointer().add(onPointer));

  const bool areKeysUsed = game_.application.device.debug || game_.inConnectEmulationMode;
  if (!areKeysUsed) return;
  const auto onKeyDown = [this](const runtime::KeyEvent& key) { keys.set(key.code, /*isDown=*/true); };
  const auto onKeyUp = [this](const runtime::KeyEvent& key) { keys.set(key.code, /*isDown=*/false); };
  runtime::Stage& stage = game_.application.stage;
  listeners_.push_back(stage.keyDown.add(onKeyDown));
  listeners_.push_back(stage.keyUp.add(onKeyUp));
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
  keys.endFrame();
  mousePressed = mouseReleased = false;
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

}  // namespace battle
