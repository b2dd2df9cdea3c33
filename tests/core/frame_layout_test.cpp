#include "core/frame_layout.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace core {
namespace {

// Three frames in 1.5 seconds: "one.png", "two.png" and "one.png" again. The first frame covers half of the
// picture's width and height, beginning at (0.25, 0.5). The second covers a quarter from the same place, and
// is drawn half of the first frame's width further right.
constexpr std::string_view table =
    "q:,1.(Lv_9MBQJ2CJB)<YLVzaiXLfufC$r&:l6bE37!\nVS._Xp<L4.d$H0Qc^rO}VyS;rIo>L4r";
// The same table without its last three bytes, which belong to a name
constexpr std::string_view tableWithTruncatedNames =
    "q:,1.(Lv_9MBQJ2CJB)<YLVzaiXLfufC$r&:l6bE37!VS._Xp<L4.d$H0Qc^rO}VyS#r&\"Ex(P";

constexpr runtime::Point pictureSize{1024, 512};

// The table describes three frames in 1.5 seconds: "one.png", "two.png" and "one.png" again. Their picture
// has 1024 x 512 pixels, and the whole animation has the same size. The second frame is a quarter as wide and
// high, and its upper left corner is in the middle of the animation.
TEST(FrameLayout, animationFramesAreDrawnAtTheirOffsetsInABox) {
  const FrameLayout layout(table, pictureSize, /*named=*/true);
  EXPECT_EQ(layout.numFrames(), 3);
  EXPECT_EQ(layout.duration(), 1.5);
  EXPECT_EQ(layout.fullSize(), pictureSize);
  constexpr int secondFrame = 1;
  EXPECT_EQ(layout.texture(secondFrame), (runtime::Rectangle{0.25, 0.5, 0.25, 0.25}))
      << "its part of the picture";

  constexpr runtime::Rectangle box{-50, -50, 100, 100};  // its middle is (0, 0)
  const runtime::Rectangle place = layout.place(secondFrame, box);
  constexpr double width = 100 / 4 * 1023 / 1024., height = 100 / 4 * 511 / 512.;
  EXPECT_EQ(place, (runtime::Rectangle{0, 0, width, height}))
      << "it should be slightly smaller than a quarter of the box, so that the next frame's edge isn't drawn";
  EXPECT_EQ(layout.place(secondFrame, {-50, -50, -100, 100}), place) << "a negative width doesn't mirror it";

  EXPECT_EQ(layout.element("two.png"), secondFrame);
  EXPECT_EQ(layout.element("one.png"), 2) << "the later frame of this name";
  EXPECT_EQ(layout.element("none.png"), 0) << "unknown names mean the first frame";
}

TEST(FrameLayout, malformedFrameLayoutThrows) {
  EXPECT_EQ(FrameLayout(tableWithTruncatedNames, pictureSize).numFrames(), 3)
      << "names are only read if they are needed";
  EXPECT_THROW(FrameLayout(tableWithTruncatedNames, pictureSize, /*named=*/true), std::runtime_error);

  const std::string_view halfOfTheTable = table.substr(0, table.size() / 2);
  EXPECT_THROW(FrameLayout(halfOfTheTable, pictureSize), std::runtime_error);
  EXPECT_THROW(FrameLayout("", pictureSize), std::runtime_error);
  EXPECT_THROW(FrameLayout(table, {0, 0}), std::runtime_error) << "the picture has no size";
}

}  // namespace
}  // namespace core
