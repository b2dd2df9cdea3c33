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
constexpr std::string_view cutShort =
    "q:,1.(Lv_9MBQJ2CJB)<YLVzaiXLfufC$r&:l6bE37!VS._Xp<L4.d$H0Qc^rO}VyS#r&\"Ex(P";

TEST(FrameLayout, animationFramesAreDrawnAtTheirOffsetsInABox) {
  const FrameLayout layout(table, {1024, 512}, true);
  EXPECT_EQ(layout.numFrames(), 3);
  EXPECT_EQ(layout.duration(), 1.5);
  EXPECT_EQ(layout.fullSize(), (runtime::Point{1024, 512}));
  EXPECT_EQ(layout.texture(1), (runtime::Rectangle{0.25, 0.5, 0.25, 0.25}));
  EXPECT_EQ(layout.place(1, {-50, -50, 100, 100}), (runtime::Rectangle{0, 0, 24.9755859375, 24.951171875}));
  EXPECT_EQ(layout.place(1, {-50, -50, -100, 100}), layout.place(1, {-50, -50, 100, 100}));
  EXPECT_EQ(layout.element("two.png"), 1);
  EXPECT_EQ(layout.element("one.png"), 2) << "the later frame of this name";
  EXPECT_EQ(layout.element("none.png"), 0);
}

TEST(FrameLayout, malformedFrameLayoutThrows) {
  EXPECT_EQ(FrameLayout(cutShort, {1024, 512}).numFrames(), 3) << "names are only read if they are needed";
  EXPECT_THROW(FrameLayout(cutShort, {1024, 512}, true), std::runtime_error);
  EXPECT_THROW(FrameLayout(table.substr(0, 40), {1024, 512}), std::runtime_error);
  EXPECT_THROW(FrameLayout("", {1024, 512}), std::runtime_error);
  EXPECT_THROW(FrameLayout(table, {0, 0}), std::runtime_error);
}

}  // namespace
}  // namespace core
