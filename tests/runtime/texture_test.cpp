#include "runtime/texture.h"

#include <gmock/gmock.h>

namespace runtime {
namespace {

using testing::ElementsAre;

TEST(Texture, TextureSizeIsTheFrameSizeDividedByTheScale) {
  const Texture whole(std::make_shared<Picture>(100, 60), 0.5);
  const Texture part(whole, {10, 10, 20, 30}), inner(part, {5, 5, 100, 5}),
      framed(whole, {0, 0, 8, 8}, {-2, -2, 12, 14});
  EXPECT_EQ(whole.width(), 200);
  EXPECT_EQ(part.height(), 60);
  EXPECT_EQ(inner.region(), (Rectangle{15, 15, 15, 5})) << "the region is cut to the part";
  EXPECT_EQ(framed.width(), 24);
  EXPECT_EQ(framed.height(), 28);
}

TEST(TextureAtlas, AtlasFindsPartsByNameAndPrefix) {
  TextureAtlas atlas(Texture(std::make_shared<Picture>(8, 8)));
  for (const char* name : {"flame_2", "flame_1", "flamingo", "air"}) atlas.add(name, {0, 0, 4, 4});
  EXPECT_THAT(atlas.getAll("flame_"), ElementsAre(atlas.get("flame_1"), atlas.get("flame_2")));
  EXPECT_EQ(atlas.get("flame"), nullptr);
}

TEST(RectanglePacker, BoxesThatDontFitAreReportedAndOthersKeepTheirPadding) {
  constexpr int size = 256, padding = 2;
  RectanglePacker packer(size, size, padding);
  int count = 0;
  for (int width = 5; width <= 45; width += 5) {
    for (int height = 60; height > 5; height -= 11) packer.insert(width, height, count++);
  }
  packer.insert(size + 1, 1, count++);
  const auto leftOut = packer.pack();
  EXPECT_THAT(leftOut, ElementsAre(count - 1));
  EXPECT_THROW(packer.get(count - 1), std::out_of_range);
  for (int one = 0; one < count - 1; ++one) {
    Rectangle box = packer.get(one);
    EXPECT_TRUE(box.x >= 0 && box.y >= 0 && box.right() <= size && box.bottom() <= size);
    box.width += padding, box.height += padding;
    for (int other = 0; other < one; ++other) {
      Rectangle next = packer.get(other);
      next.width += padding, next.height += padding;
      EXPECT_FALSE(box.intersects(next)) << one << " and " << other;
    }
  }
}

TEST(RectanglePacker, PackedBoxesFillTheWholeArea) {
  RectanglePacker packer(100, 100, 2);
  packer.insert(49, 49, 0);
  packer.insert(100, 49, 1);
  packer.insert(49, 49, 2);
  packer.insert(1, 1, 3);
  EXPECT_THAT(packer.pack(), ElementsAre(3));
}

}  // namespace
}  // namespace runtime
