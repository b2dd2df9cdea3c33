/*
 * Checks that textures cut out of others keep their regions in whole-picture pixels while sizes
 * are divided by the scale, and that an atlas finds parts by exact name or prefix.
 */
#include "runtime/texture.h"

#include <gmock/gmock.h>

namespace runtime {
namespace {

using testing::ElementsAre;

TEST(Texture, TextureSizeIsTheFrameSizeDividedByTheScale) {
  constexpr double scale = 0.5;
  const Texture whole(std::make_shared<Picture>(100, 60), scale);
  EXPECT_EQ(whole.width(), 100 / scale);

  const Texture part(whole, /*region=*/{10, 10, 20, 30});
  EXPECT_EQ(part.height(), 30 / scale);

  // The frame sets the size, not the smaller region: 12 / 0.5 = 24 wide and 14 / 0.5 = 28 high.
  const Texture framed(whole, /*region=*/{0, 0, 8, 8}, /*frame=*/{-2, -2, 12, 14});
  EXPECT_EQ(framed.width(), 12 / scale);
  EXPECT_EQ(framed.height(), 14 / scale);
}

TEST(Texture, RegionInAPartIsCutToThePart) {
  const Texture whole(std::make_shared<Picture>(100, 60), /*scale=*/0.5);
  const Texture part(whole, /*region=*/{10, 10, 20, 30});
  // Starting at 5, only 15 of the part's 20 columns are left for the requested 100.
  const Texture inner(part, /*region=*/{5, 5, /*width=*/100, 5});

  const Rectangle inWholePicture{10 + 5, 10 + 5, /*width=*/20 - 5, 5};
  EXPECT_EQ(inner.region(), inWholePicture)
      << "regions are measured in the picture's pixels, whatever the scale";
}

TEST(TextureAtlas, AtlasFindsPartsByNameAndPrefix) {
  TextureAtlas atlas(Texture(std::make_shared<Picture>(8, 8)));
  for (const char* name : {"flame_2", "flame_1", "flamingo", "air"}) atlas.add(name, {0, 0, 4, 4});

  const TexturePtr flame1 = atlas.get("flame_1"), flame2 = atlas.get("flame_2");
  // "flame_2" was added first, so the result must be ordered by name, not by insertion.
  EXPECT_THAT(atlas.getAll("flame_"), ElementsAre(flame1, flame2));
  EXPECT_EQ(atlas.get("flame"), nullptr) << "`get` expects the whole name";
}

}  // namespace
}  // namespace runtime
