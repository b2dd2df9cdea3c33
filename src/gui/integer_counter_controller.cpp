#include "gui/integer_counter_controller.h"

#include <cmath>

#include "core/numbers.h"

namespace gui {

void IntegerCounterController::setTarget(std::int64_t target) {
  if (target == curr_target_) return;
  const auto old = static_cast<double>(curr_target_), change = std::abs(static_cast<double>(target) - old);
  shake_factor_ = core::remap_to_unit(change, 0, 3000);
  counter_.emplace(clock_, old, change, core::easing::circ_inout);
  counter_->setTarget(static_cast<double>(target));
  curr_target_ = target;
}

std::int64_t IntegerCounterController::value() {
  return counter_ ? static_cast<std::int64_t>(counter_->value()) : curr_target_;
}

}  // namespace gui
