#include "battle/board/player_input.h"

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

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
