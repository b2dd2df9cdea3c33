/*
 * Tells taps from drags and pans the board. Each press starts as a possible tap; `Update` rules
 * this out once the pointer or a finger moves too far or the press lasts too long, and `EndPress`
 * gives the result. `BeginPress` has to come first, because it stores the positions that both
 * compare with.
 */
#include "battle/board/player_input.h"

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/game.h"
#include "battle/hud.h"

namespace battle {

void PlayerInput::BeginPress(runtime::Point place) {
  pressStart_ = previousPosition_ = place;
  touchesAtPressStart_ = game_.input.touches();
  heldSeconds_ = 0;
  isTap_ = true;
  isDrag_ = false;
}

// Clears the flag, so a second call for the same press returns false. Movement is measured again,
// as the pointer may have moved since the last `Update`.
bool PlayerInput::EndPress(runtime::Point place) {
  const bool couldBeTap = isTap_;
  isTap_ = false;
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
    // A lifted finger has no current position to compare, so it doesn't rule out a tap.
    if (isLifted) continue;
    const double distance = (current->second - start).length();
    if (distance > game_.application.stage.tapTolerance()) return true;
  }
  return false;
}

void PlayerInput::Update(double seconds) {
  if (isBlocked) return;
  constexpr double longestTap = 0.5;  // seconds; a longer press isn't a tap
  const runtime::Point position{double(game_.input.mouseX), double(game_.input.mouseY)};
  // Moving from x = 100 to x = 130 gives -30.
  MOUSE_DELTA = previousPosition_ - position;  // from the new position to the previous one
  previousPosition_ = position;

  const bool canDrag = game_.input.mouseDown() && !game_.hud.isTouched;
  if (!canDrag) {
    isDrag_ = false;
  } else if (hasMovedSincePress(position)) {
    isDrag_ = true;  // and stays one, even if the pointer returns to its start
  }

  heldSeconds_ += seconds;
  const bool isTooLong = heldSeconds_ >= longestTap;
  if (isDrag_ || isTooLong || hasAnyFingerMovedSincePress()) isTap_ = false;
  if (isDrag_) game_.scene.SceneMoved(MOUSE_DELTA.x, MOUSE_DELTA.y);  // pans the board
}

}  // namespace battle
