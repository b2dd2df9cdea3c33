// A whole number that counts up or down to each new value within one second.
#pragma once

#include <cstdint>
#include <optional>

#include "core/easing.h"

namespace gui {

class IntegerCounterController {
 public:
  IntegerCounterController(const core::GameClock& clock, std::int64_t value)
      : clock_(clock), curr_target_(value) {}

  void setTarget(std::int64_t target);  // if it is still running, it restarts from the previous target
  std::int64_t value();                 // the number to show now
  double shake_factor() const { return shake_factor_; }  // how large the last change was, from 0 to 1

 private:
  const core::GameClock& clock_;
  std::int64_t curr_target_;
  std::optional<core::EaseNumber> counter_;  // not set until the first change
  double shake_factor_ = 0;
};

}  // namespace gui
