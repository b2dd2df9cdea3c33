#include "runtime/texture.h"

#include <gmock/gmock.h>

namespace runtime {
namespace {

using testing::ElementsAre;

TEST(Texture, TextureSizeIsTheFrameSizeDividedByTheScale) {
  constexpr double scale = 0.5;
  const Texture whole(std::make_shared<Picture>(100, 60), scale);
  const Texture part(whole, {10, 10, 20, 30});
  const Texture framed(whole, /*region=*/{0, 0, 8, 8}, /*frame=*/{-2, -2, 12, 14});
  EXPECT_EQ(whole.width(), 100 / scale);
  EXPECT_EQ(part.height(), 30 / scale);
  EXPECT_EQ(framed.width(), 12 / scale);
  EXPECT_EQ(framed.height(), 14 / scale);
}

TEST(Texture, RegionInAPartIsCutToThePart) {
  const Texture whole(std::make_shared<Picture>(100, 60), /*scale=*/0.5);
  const Texture part(whole, {10, 10, 20, 30}), inner(part, {5, 5, /*width=*/100, 5});
  EXPECT_EQ(inner.region(), (Rectangle{10 + 5, 10 + 5, 20 - 5, 5}))
      << "regions are measured in the picture's pixels, whatever the scale";
}

TEST(TextureAtlas, AtlasFindsPartsByNameAndPrefix) {
  TextureAtlas atlas(Texture(std::make_shared<Picture>(8, 8)));
  for (const char* name : {"flame_2", "flame_1", "flamingo", "air"}) atlas.add(name, {0, 0, 4, 4});
  EXPECT_THAT(atlas.getAll("flame_"), ElementsAre(atlas.get("flame_1"), atlas.get("flame_2")));
  EXPECT_EQ(atlas.get("flame"), nullptr);
}

// Packs boxes of many sizes, and one that is wider than the whole area. Boxes are identified by their number.
TEST(RectanglePacker, BoxesThatDontFitAreReportedAndOthersKeepTheirPadding) {
  constexpr int size = 256, padding = 2;
  RectanglePacker packer(size, size, padding);
  int numFitting = 0;
  for (int width = 5; width <= 45; width += 5) {
    for (int height = 60; height > 5; height -= 11) packer.insert(width, height, numFitting++);
  }
  const int tooWide = numFitting;
  packer.insert(size + 1, 1, tooWide);
  const auto leftOut = packer.pack();
  EXPECT_THAT(leftOut, ElementsAre(tooWide));
  EXPECT_THROW(packer.get(tooWide), std::out_of_range);

  const auto withPadding = [&](int id) {
    Rectangle box = packer.get(id);
    box.width += padding, box.height += padding;
    return box;
  };
  for (int one = 0; one < numFitting; ++one) {
    const Rectangle box = packer.get(one);
    EXPECT_TRUE(box.x >= 0 && box.y >= 0 && box.right() <= size && box.bottom() <= size);
    for (int other = 0; other < one; ++other) {
      EXPECT_FALSE(withPadding(one).intersects(withPadding(other))) << one << " and " << other;
    }
  }
}

// With a padding of 2 between them, the first three boxes fill the area: 49 + 2 + 49 = 100.
TEST(RectanglePacker, PackedBoxesFillTheWholeArea) {
  RectanglePacker packer(100, 100, /*padding=*/2);
  packer.insert(49, 49, 0);
  packer.insert(100, 49, 1);
  packer.insert(49, 49, 2);
  constexpr int leftOut = 3;
  packer.insert(1, 1, leftOut);
  EXPECT_THAT(packer.pack(), ElementsAre(leftOut));
}

}  // namespace
}  // namespace runtime
