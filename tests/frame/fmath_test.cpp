#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "battle/angle_table.h"
#include "battle/fmath.h"
#include "battle/hud/text_bank.h"
#include "battle/random_numbers.h"

namespace battle {
namespace {

// RandomInt rounds a random fraction, here from 0 to 3. Only half as many fractions are rounded to 0 or 3 as
// to 1 or 2.
TEST(Chance, randomIntDrawsItsBoundsHalfAsOftenAsOtherNumbers) {
  runtime::Random source(/*seed=*/1);
  RandomNumbers random(source);
  constexpr int draws = 60000;
  std::map<int, int> counts;  // how often each number was drawn
  for (int i = 0; i < draws; ++i) ++counts[random.RandomInt(/*max=*/3)];

  const std::map<int, double> expectedShares = {{0, 1 / 6.0}, {1, 1 / 3.0}, {2, 1 / 3.0}, {3, 1 / 6.0}};
  for (const auto& [number, expectedShare] : expectedShares) {
    const double share = counts[number] / double(draws);
    EXPECT_NEAR(share, expectedShare, 0.02) << number;
  }
  EXPECT_EQ(counts.size(), 4u) << "only numbers from 0 to 3 should be drawn";
}

TEST(Chance, randomIndexOfAnEmptyListIsMinusOne) {
  runtime::Random source(/*seed=*/1);
  RandomNumbers random(source);
  EXPECT_EQ(random.RandomIndex(/*size=*/0), -1);
  EXPECT_EQ(random.RandomIndex(/*size=*/1), 0);
}

// The tables contain sines and cosines in steps of 0.01.
TEST(Geometry, angleTablesTruncateAngles) {
  EXPECT_EQ(COSINUS_LUT.table.size(), 629u) << "a full turn of 6.283 has steps from 0 to 6.28";
  EXPECT_NEAR(COSINUS_LUT.at(1.2399), std::cos(1.23), 1e-9);

  const double fullTurn = 2 * std::acos(-1.0);
  EXPECT_EQ(SINUS_LUT.at(-0.5), SINUS_LUT.at(fullTurn - 0.5)) << "both are the same direction";
  EXPECT_NO_THROW(SINUS_LUT.at(-1e-18)) << "this is so near to a full turn that it is rounded to one";
}

TEST(Geometry, fasterAngleFunctionsReturnTheSameForTheAnglesThatTheyAccept) {
  EXPECT_EQ(SINUS_LUT.atPositive(9), SINUS_LUT.at(9)) << "accepts all angles from 0 on";
  EXPECT_EQ(SINUS_LUT.atNormalized(-0.5), SINUS_LUT.at(-0.5))
      << "accepts less than a full turn, to each side";
  EXPECT_EQ(SINUS_LUT.atNormalizedPositive(2), SINUS_LUT.at(2)) << "accepts both of these conditions at once";
}

TEST(Geometry, pointsSnapToTheNearestGridPoint) {
  using runtime::Point;
  EXPECT_EQ(FMath::Snap2Grid(14, -15, /*snapSizeX=*/10, /*snapSizeY=*/20), (Point{10, -20}));
  EXPECT_EQ(FMath::RoundTo(15, /*step=*/10), 20) << "halves should be rounded up";
}

TEST(Geometry, isometricPointsAreConvertedToTheScreenAndBack) {
  const double x = 30, y = 10, z = 5;  // z moves a point down the screen
  const double screenX = x - y;
  const double screenYOfGround = (x + y) / 2;
  EXPECT_EQ(FMath::Iso2Screen(x, y, z), (runtime::Point{screenX, screenYOfGround + z}));
  EXPECT_EQ(FMath::Screen2Iso(screenX, screenYOfGround), (FMath::Space{x, y, /*z=*/0}));
}

TEST(Geometry, firstOfTwoEquallyClosePointsIsTheClosest) {
  EXPECT_EQ(FMath::Closest(/*target=*/{0, 0}, {3, 4}, {0, 5}), (runtime::Point{3, 4}))
      << "both points are 5 away";
}

// A Russian noun has one form after 1, another after 2 to 4, and a third after all other numbers. The last
// digit decides, except from 11 to 19.
TEST(Words, russianNounsAgreeWithNumbers) {
  const std::pair<int, const char*> counts[] = {{1, "one"},  {21, "one"},  {-3, "two"},  {22, "two"},
                                                {0, "five"}, {11, "five"}, {14, "five"}, {111, "five"}};
  for (const auto& [count, form] : counts) {
    EXPECT_EQ(GetWordDecline(count, "one", "two", "five"), form) << count;
  }
}

}  // namespace
}  // namespace battle
