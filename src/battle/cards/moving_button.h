// A button that can move in a straight line, as cards do.
#pragma once

#include <functional>

#include "battle/board/ui_button.h"

namespace battle {

enum class Movement { steady, smooth };  // `smooth` slows down towards the destination

class MovingButton : public UIButton {
 public:
  using UIButton::UIButton;

  void Redirect(runtime::Point place);  // changes the destination during a movement
  void StopMove();                      // ends the movement at its destination at once
  bool isMoving() const { return isMoving_; }
  double movementSpeed = 5000;  // pixels a second

 protected:
  // Calls `onArrival` when the destination is reached.
  void StartMove(runtime::Point destination, Movement movement, std::function<void()> onArrival);
  void UpdateMove(double seconds);  // called in each frame
  void CancelMove();                // stays in place

 private:
  void AimAt(runtime::Point destination);

  bool isMoving_ = false;
  Movement movement_ = Movement::steady;
  runtime::Point destination_;
  runtime::Point direction_;  // from the start to the destination, with length 1
  std::function<void()> onArrival_;
};

}  // namespace battle
