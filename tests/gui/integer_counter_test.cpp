#include "gui/integer_counter_controller.h"

#include <gtest/gtest.h>

namespace {

// A number on the screen, such as the player's coins, counts up or down to its new value.
TEST(IntegerCounter, CounterReachesEachNewNumberInOneSecond) {
  core::GameClock clock;
  clock.setGametime(50);
  gui::IntegerCounterController counter(clock, /*value=*/1000);
  constexpr std::int64_t threeBillion = 3'000'000'000;  // too large for a signed 32-bit integer
  const struct {
    double secondsLater;  // than the case above
    std::int64_t target, shown;
    const char* reason;
  } moments[] = {
      {0, 1000, 1000, "it begins at 1000"},
      {0, 3000, 1000, "it has just begun to count to 3000"},
      {0.2, 3000, 1083, "it begins slowly, with 4% of the way after 20% of the time"},
      {0.3, 3000, 2000, "it is halfway after half a second"},
      {0, threeBillion, 3000, "a new target completes the old one"},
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
  gui::IntegerCounterController counter(clock, /*value=*/3'000'000'000);
  const double changeWithFullEffect = 3000;
  counter.setTarget(100);
  counter.setTarget(100);  // has no effect, since the target is the same
  EXPECT_EQ(counter.shake_factor(), 1) << "larger changes shouldn't have more than the full effect";

  counter.setTarget(250);
  EXPECT_DOUBLE_EQ(counter.shake_factor(), (250 - 100) / changeWithFullEffect);
}

}  // namespace
