#include "runtime/prng.h"

#include <gtest/gtest.h>

#include <climits>

#include "runtime/log.h"

namespace runtime {
namespace {

// Both sides of a duel, all replays and every player's world depend on these numbers.
TEST(PRNG, sameSeedGivesTheSameNumbers) {
  PRNG rng(1);
  EXPECT_EQ(rng.toString(), "2647438197");
  EXPECT_EQ(rng.nextUnsignedInt(), 2647438197u);
  EXPECT_EQ(rng.nextUnsignedInt(), 3169357253u);
  EXPECT_EQ(rng.nextUnsignedInt(), 4170493015u);
}

TEST(PRNG, everyRandomRangeDrawsOneNumberWithinItsLimits) {
  const auto third = [](auto range) {
    PRNG rng(1);
    range(rng);
    range(rng);
    return rng.nextUnsignedInt();
  };
  EXPECT_EQ(third([](PRNG& rng) { EXPECT_EQ(rng.Inclusive(0), 0u); }), 4170493015u);
  EXPECT_EQ(third([](PRNG& rng) { EXPECT_EQ(rng.ExclusiveRange(-7, -6), -7); }), 4170493015u);
  EXPECT_EQ(third([](PRNG& rng) { EXPECT_LE(rng.UnitRangeNumber(), 1); }), 4170493015u);
  EXPECT_EQ(third([](PRNG& rng) { EXPECT_LT(rng.ExclusiveRangeNumber(2, 3), 3); }), 4170493015u);

  EXPECT_EQ(PRNG(1).Inclusive(UINT_MAX), 2647438197u);
  EXPECT_EQ(PRNG(1).InclusiveRange(INT_MIN, INT_MAX), static_cast<int>(2647438197u - 2147483648u));
  EXPECT_EQ(PRNG(1).Exclusive(200), 197u);
  EXPECT_EQ(PRNG(0).nextUnsignedInt(), 0u);
  EXPECT_THROW(PRNG(1).Exclusive(0), AssertionError);
  EXPECT_THROW(PRNG(1).InclusiveRange(200, 100), AssertionError);
}

}  // namespace
}  // namespace runtime
