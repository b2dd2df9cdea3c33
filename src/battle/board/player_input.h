// Distinguishes taps from drags of the board and from long presses.
#pragma once

#include <map>

#include "runtime/geometry.h"

namespace battle {

class Game;

class PlayerInput {
 public:
  explicit PlayerInput(Game& game) : game_(game) {}
  void BeginPress(runtime::Point place);
  bool EndPress(runtime::Point place);  // returns whether it was a tap
  void Update(double seconds);

  bool isBlocked = false;  // the board can't be panned
  bool isDrag = false;
  bool isTap = false;  // the current press can still become a tap
  // True while the player is touching the HUD. The board can't be panned then, and no card is played.
  bool isTouched = false;
  runtime::Point MOUSE_DELTA;  // the pointer's previous position minus its current one

 private:
  bool hasMovedSincePress(runtime::Point place) const;
  bool hasAnyFingerMovedSincePress() const;

  Game& game_;
  runtime::Point pressStart_;
  runtime::Point previousPosition_;                    // in the previous frame
  std::map<int, runtime::Point> touchesAtPressStart_;  // by finger
  double heldSeconds_ = 0;
};

}  // namespace battle
