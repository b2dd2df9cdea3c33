#include "gui/integer_counter_controller.h"

#include <gtest/gtest.h>

namespace {

// A number on the screen, such as the player's coins, counts up or down to its new value.
TEST(IntegerCounter, CounterReachesEachNewNumberInOneSecond) {
  core::GameClock clock;
  clock.setGametime(0);  // otherwise the clock isn't running
  gui::IntegerCounterController counter(clock, /*value=*/1000);
  constexpr std::int64_t threeBillion = 3'000'000'000;  // too large for a signed 32-bit integer
  const struct {
    double secondsLater;  // than the case above
    std::int64_t target, shown;
    const char* reason;
  } moments[] = {
      {0, 1000, 1000, "it begins at 1000"},
      {0, 3001, 1000, "it has just begun to count to 3001"},
      {0.3, 3001, 1200, "it begins slowly, with 10% of the way after 0.3 s"},
      {0.2, 3001, 2000, "it is halfway after 0.5 s, at 2000.5, which is rounded down"},
      {0, threeBillion, 3001, "a new target completes the old one"},
      {1, threeBillion, threeBillion, "it arrives after a second"},
      {0, 100, threeBillion, "it has just begun to count down"},
      {5, 100, 100, "it stays at its target"},
  };
  for (const auto& [secondsLater, target, shown, reason] : moments) {
    clock.advance(secondsLater);
    counter.setTarget(target);
    EXPECT_EQ(counter.value(), shown) << reason;
  }
}

TEST(IntegerCounter, CounterShakesMoreForLargerChanges) {
  core::GameClock clock;
  constexpr std::int64_t threeBillion = 3'000'000'000;  // too large for a signed 32-bit integer
  gui::IntegerCounterController counter(clock, /*value=*/threeBillion);
  counter.setTarget(0);
  counter.setTarget(0);  // has no effect, since the target is the same
  EXPECT_EQ(counter.shake_factor(), 1)
      << "all changes of 3000 or more should have the same effect, up or down";

  counter.setTarget(1500);
  EXPECT_EQ(counter.shake_factor(), 0.5) << "the target has changed by half of 3000";
}

}  // namespace
