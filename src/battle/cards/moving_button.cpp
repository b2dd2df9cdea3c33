#include "battle/cards/moving_button.h"

#include <algorithm>
#include <utility>

#include "battle/fmath.h"

namespace battle {

void MovingButton::StartMove(runtime::Point destination, Movement movement, std::function<void()> onArrival) {
  isMoving_ = true;
  movement_ = movement;
  onArrival_ = std::move(onArrival);
  AimAt(destination);
  setUpdatable(true);  // lets the scene call Update in each frame
}

// Sets the destination, and the direction in which it lies.
void MovingButton::AimAt(runtime::Point destination) {
  destination_ = destination;
  const runtime::Point path = destination_ - position();
  const double distance = path.length();
  if (distance > 0) {
    direction_ = path * (1 / distance);  // has the length 1
  } else {
    direction_ = {};
  }
}

void MovingButton::Redirect(runtime::Point place) {
  if (isMoving_) AimAt(place);
}

void MovingButton::StopMove() {
  if (!isMoving_) return;
  isMoving_ = false;
  setPosition(destination_);
  const auto onArrival = std::exchange(onArrival_, nullptr);
  if (onArrival) onArrival();  // may start the next movement
}

void MovingButton::CancelMove() {
  isMoving_ = false;
  onArrival_ = nullptr;
}

// Moves the button by one step, or stops it at its destination.
void MovingButton::UpdateMove(double seconds) {
  if (!isMoving_) return;
  const int distance = FMath::Dist(x, y, destination_.x, destination_.y);
  if (movement_ == Movement::smooth) {
    const bool hasArrived = distance <= 1;
    if (hasArrived) return StopMove();
    // Each step covers the same share of the remaining way, so the movement becomes slower and slower.
    constexpr double easingRate = 8;  // per second
    const double share = std::min(1.0, seconds * easingRate);
    const runtime::Point remainingWay = destination_ - position();
    setPosition(position() + remainingWay * share);
  } else {
    const double step = movementSpeed * seconds;
    const bool hasArrived = distance < step;
    if (hasArrived) return StopMove();
    setPosition(position() + direction_ * step);
  }
}

}  // namespace battle
