#include "runtime/geometry.h"

#include <gtest/gtest.h>

#include "runtime/color.h"

namespace runtime {

TEST(GeometryTest, SharedEdgeBelongsToOneRectangleOnly) {
  const Rectangle left{0, 0, 10, 10}, right{10, 0, 10, 10};
  EXPECT_TRUE(left.contains({0, 9.9}));
  EXPECT_FALSE(left.contains({10, 5}));
  EXPECT_TRUE(right.contains({10, 5}));
  EXPECT_FALSE(left.intersects(right));
  EXPECT_EQ(left.united(right), (Rectangle{0, 0, 20, 10}));
  EXPECT_EQ(left.united({500, 500, 0, 3}), left);
}

TEST(GeometryTest, InverseOfASingularMatrixIsZero) {
  const Matrix matrix{2, 0, 0, -4, 10, 20};
  EXPECT_EQ(matrix.inverted() * (matrix * Point{3, 5}), (Point{3, 5}));
  EXPECT_EQ((Matrix{0, 0, 0, 1, 7, 7}.inverted() * Point{3, 5}), (Point{0, 0}));
}

TEST(ColorTest, ColorsAreMixedChannelByChannel) {
  EXPECT_EQ(mix(0xFF0000, 0x0000FF, 0), 0xFF0000u);
  EXPECT_EQ(mix(0xFF0000, 0x0000FF, 0.5), 0x7F007Fu);
  EXPECT_EQ(mix(0xFF0000, 0x0000FF, 1.5), 0x0000FFu);
}

}  // namespace runtime
