#include "runtime/prng.h"

#include <gtest/gtest.h>

#include <climits>

#include "runtime/log.h"

namespace runtime {
namespace {

// The first numbers with seed 1
constexpr std::uint32_t firstNumber = 2647438197, secondNumber = 3169357253, thirdNumber = 4170493015;

// Both sides of a duel, all replays and every player's world depend on these numbers, so they must never
// change. They are those of the algorithm xorshift128.
TEST(PRNG, sameSeedGivesTheSameNumbers) {
  PRNG rng(1);
  EXPECT_EQ(rng.toString(), std::to_string(firstNumber))
      << "the next number should be shown, but not used up";
  EXPECT_EQ(rng.nextUnsignedInt(), firstNumber);
  EXPECT_EQ(rng.nextUnsignedInt(), secondNumber);
  EXPECT_EQ(rng.nextUnsignedInt(), thirdNumber);

  EXPECT_EQ(PRNG(1).Exclusive(200), firstNumber % 200) << "numbers below 200 should be remainders";
  EXPECT_EQ(PRNG(0).nextUnsignedInt(), 0u) << "with seed 0, all numbers are 0";
}

// After two draws from any range, the generator's next number is its third.
TEST(PRNG, everyRandomRangeDrawsExactlyOneNumber) {
  PRNG rng(1);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(rng.Inclusive(0), 0u);
  EXPECT_EQ(rng.nextUnsignedInt(), thirdNumber);

  rng = PRNG(1);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(rng.ExclusiveRange(-7, -6), -7);
  EXPECT_EQ(rng.nextUnsignedInt(), thirdNumber);

  rng = PRNG(1);
  for (int i = 0; i < 2; ++i) EXPECT_LE(rng.UnitRangeNumber(), 1);
  EXPECT_EQ(rng.nextUnsignedInt(), thirdNumber);

  rng = PRNG(1);
  for (int i = 0; i < 2; ++i) EXPECT_LT(rng.ExclusiveRangeNumber(2, 3), 3);
  EXPECT_EQ(rng.nextUnsignedInt(), thirdNumber);
}

TEST(PRNG, rangesMayBeAsLargeAsTheirType) {
  EXPECT_EQ(PRNG(1).Inclusive(UINT_MAX), firstNumber);
  const std::int64_t lowest = INT_MIN;
  EXPECT_EQ(PRNG(1).InclusiveRange(INT_MIN, INT_MAX), lowest + firstNumber);
}

TEST(PRNG, emptyRangesAreErrors) {
  EXPECT_THROW(PRNG(1).Exclusive(0), AssertionError);
  EXPECT_THROW(PRNG(1).InclusiveRange(200, 100), AssertionError);
}

}  // namespace
}  // namespace runtime
