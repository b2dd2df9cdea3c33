/*
 * Checks random draws, angle tables, grid and isometric conversions and noun forms. The draws use
 * a fixed seed, so their counts repeat in every run.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "battle/fmath.h"

namespace battle {
namespace {

TEST(Chance, randomIntDrawsItsBoundsHalfAsOftenAsOtherNumbers) {
  runtime::Random source(1);
  FMath math(source);
  constexpr int draws = 60000;
  std::map<int, int> counts;
  for (int i = 0; i < draws; ++i) ++counts[math.RandomInt(3)];
  // Rounding a fraction from 0 to 3 gives 0 only below 0.5, so each bound gets 0.5 / 3 = 1/6.
  for (const auto& [value, share] : {std::pair{0, 1 / 6.0}, {1, 1 / 3.0}, {2, 1 / 3.0}, {3, 1 / 6.0}}) {
    EXPECT_NEAR(counts[value] / double(draws), share, 0.02) << value;
  }
  // The lookups above add missing keys, so only a number outside 0 to 3 could make a fifth entry.
  EXPECT_EQ(counts.size(), 4u);
  EXPECT_EQ(math.RandomIndex(0), -1);
  EXPECT_EQ(math.RandomIndex(1), 0);
}

TEST(Chance, angleTablesTruncateAngles) {
  EXPECT_EQ(COSINUS_LUT.table.size(), 629u);
  EXPECT_NEAR(COSINUS_LUT.at(1.2399), std::cos(1.23), 1e-9);
  EXPECT_EQ(SINUS_LUT.at(-0.5), SINUS_LUT.at(2 * std::acos(-1.0) - 0.5));
  // Adding a full turn to this tiny angle rounds to the full turn itself, which must still find an
  // entry.
  EXPECT_NO_THROW(SINUS_LUT.at(-1e-18));
  EXPECT_EQ(SINUS_LUT.atPositive(9), SINUS_LUT.at(9));
  EXPECT_EQ(SINUS_LUT.atNormalized(-0.5), SINUS_LUT.at(-0.5));
  EXPECT_EQ(SINUS_LUT.atNormalizedPositive(2), SINUS_LUT.at(2));
}

TEST(Chance, pointsSnapToGridsAndRussianNounsAgreeWithNumbers) {
  using runtime::Point;
  EXPECT_EQ(FMath::Snap2Grid(14, -15, 10, 20), (Point{10, -20}));
  EXPECT_EQ(FMath::RoundTo(15, 10), 20);
  EXPECT_EQ(FMath::Iso2Screen(30, 10, 5), (Point{20, 25}));
  EXPECT_EQ(FMath::Screen2Iso(20, 20), (FMath::Space{30, 10, 0})) << "the point should be on the ground";
  EXPECT_EQ(FMath::Closest({0, 0}, {3, 4}, {0, 5}), (Point{3, 4}));
  // The sign is ignored, and 11, 14 and 111 are exceptions to the rule of the last digit.
  const std::pair<int, const char*> counts[] = {{1, "one"},  {21, "one"},  {-3, "two"},  {22, "two"},
                                                {0, "five"}, {11, "five"}, {14, "five"}, {111, "five"}};
  for (const auto& [count, form] : counts) {
    EXPECT_EQ(FMath::GetWordDecline(count, "one", "two", "five"), form) << count;
  }
}

}  // namespace
}  // namespace battle
