#include "gui/integer_counter_controller.h"

#include <cmath>

#include "core/numbers.h"

namespace gui {

void IntegerCounterController::setTarget(std::int64_t target) {
  if (target == curr_target_) return;
  const auto from = static_cast<double>(curr_target_);
  const auto to = static_cast<double>(target);
  const double change = std::abs(to - from);
  constexpr double largeChange = 3000;  // from this change on, the factor is 1
  shake_factor_ = core::remap_to_unit(change, /*zeroAt=*/0, /*oneAt=*/largeChange);

  const double unitsPerSecond = change;  // so that it arrives after one second
  counter_.emplace(clock_, from, unitsPerSecond, core::easing::circ_inout);
  counter_->setTarget(to);
  curr_target_ = target;
}

std::int64_t IntegerCounterController::value() {
  if (!counter_) return curr_target_;  // it has never changed
  return static_cast<std::int64_t>(counter_->value());
}

}  // namespace gui
