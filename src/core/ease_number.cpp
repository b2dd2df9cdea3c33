#include "core/ease_number.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "runtime/log.h"
#include "runtime/record.h"

namespace core {

EaseNumber::EaseNumber(const GameClock& clock, double value, double unitsPerSecond, easing::Curve curve)
    : clock_(&clock), value_(value), start_(value), target_(value), speed_(unitsPerSecond), curve_(curve) {
  ASSERT(unitsPerSecond > 0);
}

double EaseNumber::value() {
  const bool isMoving = startTime_.has_value();
  if (!isMoving) return value_;

  const double progress = clock_->progress(*startTime_, duration_);  // 0 to 1
  const double eased = curve_(progress);
  value_ = (1 - eased) * start_ + eased * target_;
  if (progress == 1) startTime_.reset();  // the number has reached its target
  return value_;
}

void EaseNumber::setTarget(double target) {
  if (target == target_) return;
  // A new target doesn't restart the curve: if 30% of the old motion's time have passed, the new motion skips
  // the first 30% of its own.
  double passedShare = 0;
  if (startTime_) passedShare = (clock_->now() - *startTime_) / duration_;

  start_ = value();  // where the old motion is now
  target_ = target;
  const double distance = std::abs(target - start_);
  duration_ = distance / speed_;
  constexpr double shortestDuration = 1e-6;  // seconds
  if (duration_ < shortestDuration) return setInstant(target);

  // If the old motion's time was over, but its last value hasn't been read, the new motion is over, too.
  startTime_ = clock_->now() - passedShare * duration_;
}

void EaseNumber::setValue(double value) {
  const double oldTarget = target_;
  setInstant(value);  // also changes the target
  setTarget(oldTarget);
}

void EaseNumber::setInstant(double value) {
  value_ = start_ = target_ = value;
  startTime_.reset();  // stops a running motion
}

std::string EaseNumber::toString() const {
  const double startTime = startTime_.value_or(-1);  // -1 while the number isn't moving
  std::string text = "[EaseNumber ";
  for (const double value : {startTime, start_, target_, duration_}) {
    text += runtime::toText(value);
    text += ", ";
  }
  text += runtime::toText(speed_);
  return text + "]";
}

}  // namespace core
