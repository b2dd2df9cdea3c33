#include "gui/integer_counter_controller.h"

#include <gtest/gtest.h>

namespace {

TEST(IntegerCounter, CounterReachesEachNewNumberInOneSecond) {
  core::GameClock clock;
  clock.setGametime(50);
  gui::IntegerCounterController counter(clock, 1000);
  const struct {
    double after;
    std::int64_t target, shown;
  } moments[] = {
      {0, 1000, 1000},       {0, 3000, 1000},
      {0.2, 3000, 1083},     {0.3, 3000, 2000},
      {0, 3000000000, 3000}, {1, 3000000000, 3000000000},  // too large for a signed 32-bit integer
      {0, 100, 3000000000},  {5, 100, 100},
  };
  for (const auto& [after, target, shown] : moments) {
    clock.advance(after);
    counter.setTarget(target);
    EXPECT_EQ(counter.value(), shown) << target << " after " << after;
  }
  EXPECT_EQ(counter.shake_factor(), 1);
  counter.setTarget(250);
  EXPECT_DOUBLE_EQ(counter.shake_factor(), 0.05);
}

}  // namespace
