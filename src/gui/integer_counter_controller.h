// A whole number that counts up or down to each new value within one second.
#pragma once

#include <cstdint>
#include <optional>

#include "core/ease_number.h"

namespace gui {

class IntegerCounterController {
 public:
  IntegerCounterController(const core::GameClock& clock, std::int64_t value)
      : clock_(clock), curr_target_(value) {}

  // Counts to the new target. If it is still counting, it jumps to the previous target first.
  void setTarget(std::int64_t target);
  std::int64_t value();                                  // the number to display now
  double shake_factor() const { return shake_factor_; }  // size of the last change; 1 means 3000 or more

 private:
  const core::GameClock& clock_;
  std::int64_t curr_target_;
  std::optional<core::EaseNumber> counter_;  // not set until the first change
  double shake_factor_ = 0;
};

}  // namespace gui
