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
  void CancelTap() { isTap_ = false; }  // the current press won't count as a tap
  void Update(double seconds);          // called in each frame; pans the board during a drag

  bool isBlocked = false;                // Update does nothing, so the board can't be panned
  bool isTap() const { return isTap_; }  // the current press can still become a tap
  bool isDrag() const { return isDrag_; }
  runtime::Point MOUSE_DELTA;  // the pointer's previous position minus its current one

 private:
  bool hasMovedSincePress(runtime::Point place) const;
  bool hasAnyFingerMovedSincePress() const;

  Game& game_;
  bool isTap_ = false, isDrag_ = false;
  runtime::Point pressStart_;
  runtime::Point previousPosition_;                    // in the previous frame
  std::map<int, runtime::Point> touchesAtPressStart_;  // by finger
  double heldSeconds_ = 0;
};

}  // namespace battle
