/*
 * Checks rectangles, matrices and colour mixing at their edge cases, such as a shared border, an
 * empty operand, a zero scale or a share above 1, with values that each test builds for itself.
 */
#include "runtime/geometry.h"

#include <gtest/gtest.h>

#include "runtime/color.h"

namespace runtime {

TEST(GeometryTest, SharedEdgeBelongsToOneRectangleOnly) {
  const Rectangle left{0, 0, 10, 10}, right{10, 0, 10, 10};
  const Point onSharedEdge{10, 5};
  EXPECT_FALSE(left.contains(onSharedEdge));
  EXPECT_TRUE(right.contains(onSharedEdge));
  EXPECT_FALSE(left.intersects(right));

  const Point onLeftEdge{0, 9.9};
  EXPECT_TRUE(left.contains(onLeftEdge)) << "a rectangle contains its left edge, but not its right one";
}

TEST(GeometryTest, UnitedRectangleContainsBothUnlessOneIsEmpty) {
  const Rectangle left{0, 0, 10, 10}, right{10, 0, 10, 10};
  const Rectangle both{0, 0, 20, 10};
  EXPECT_EQ(left.united(right), both);

  // One side of zero is enough to make it empty, despite the height of 3. It lies far away, so a
  // union that took it into account would stretch to 500.
  const Rectangle withoutWidth{500, 500, /*width=*/0, /*height=*/3};
  EXPECT_EQ(left.united(withoutWidth), left);
}

TEST(GeometryTest, InverseMatrixMapsPointsBackUnlessTheScaleIsZero) {
  const Point point{3, 5};
  const Matrix mirroredAndMoved{.a = 2, .d = -4, .tx = 10, .ty = 20};
  const Point mapped = mirroredAndMoved * point;
  // The comparison can be exact, since the inverse scales 1/2 and -1/4 have no rounding error in
  // binary.
  EXPECT_EQ(mirroredAndMoved.inverted() * mapped, point);

  const Matrix withoutWidth{.a = 0, .d = 1, .tx = 7, .ty = 7};
  const Point origin{0, 0};
  EXPECT_EQ(withoutWidth.inverted() * point, origin) << "the inverse should be all zeros";
}

TEST(ColorTest, ColorsAreMixedChannelByChannel) {
  constexpr Rgb red = 0xFF0000, blue = 0x0000FF;
  EXPECT_EQ(mix(red, blue, 0), red);
  EXPECT_EQ(mix(red, blue, 0.5), 0x7F007Fu) << "each channel should be half of FF, rounded down";
  EXPECT_EQ(mix(red, blue, 1.5), blue) << "shares above 1 should count as 1";
}

}  // namespace runtime
