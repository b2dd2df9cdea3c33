// A number that moves towards its target at a given speed. It is computed when it is read, and a motion ends
// when its last value has been read.
#pragma once

#include <optional>
#include <string>

#include "core/easing.h"
#include "core/game_clock.h"

namespace core {

class EaseNumber {
 public:
  EaseNumber(const GameClock& clock, double value, double unitsPerSecond,
             easing::Curve curve = easing::cubic_out);

  double value();               // the number now
  void setValue(double value);  // jumps to the value, then continues to the target
  double target() const { return target_; }
  // Changes the target. If the number is moving, it keeps its share of the motion's time: halfway to the old
  // target, it continues halfway to the new one.
  void setTarget(double target);
  void setInstant(double value);  // jumps to the value and stays there
  // Whether the last call of `value` returned the target
  bool targetReached() const { return value_ == target_; }

  double speed() const { return speed_; }
  easing::Curve curve() const { return curve_; }
  std::string toString() const;  // for the log

 private:
  const GameClock* clock_;
  double value_, start_, target_;
  std::optional<double> startTime_;  // not set while the number isn't moving
  double duration_ = 0;
  double speed_;
  easing::Curve curve_;
};

}  // namespace core
