#include "battle/board/input.h"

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

// Called for each pointer event of the battle. Presses that begin outside of it are ignored.
void Input::touched(const runtime::PointerEvent& event) {
  using runtime::PointerEvent;
  if (event.kind == PointerEvent::out) return leave();

  mouseX = static_cast<int>(event.position.x);
  mouseY = static_cast<int>(event.position.y);
  if (event.kind == PointerEvent::press) {
    game_.playerInput.BeginPress(event.position);  // later tells taps from drags
    press();
  } else if (event.kind == PointerEvent::release) {
    pointer_ = PointerState::up;
    mouseReleased_ = true;
  } else if (pointer_ == PointerState::outside) {
    // The pointer has returned. If it is still pressed, this counts as a new press.
    if (event.isDown) {
      press();
    } else {
      pointer_ = PointerState::up;
    }
  }
}

void Input::press() {
  if (mouseDown()) return;
  pointer_ = PointerState::down;
  mousePressed_ = true;
}

// Called when the pointer leaves the battle. This interrupts a press.
void Input::leave() {
  if (!mouseDown()) return;
  pointer_ = PointerState::outside;
  mousePressed_ = mouseReleased_ = false;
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
  mousePressed_ = mouseReleased_ = false;
}

}  // namespace battle
