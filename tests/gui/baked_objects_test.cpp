#include "gui/baked_objects_cache.h"

#include <gtest/gtest.h>

#include "gui/baking.h"
#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

constexpr std::uint32_t transparent = 0, opaqueBlack = 0xFF000000, opaqueRed = 0xFFFF0000,
                        opaqueBlue = 0xFF0000FF;

TEST(BakedObjects, bakedObjectsAreCachedBySizeUntilTheCacheIsFull) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  BackedObjectsCache cache(application);
  const auto icon = std::make_shared<runtime::Shape>();
  icon->rectangle({10, 10, 5, 5}, /*color=*/0xFF0000);  // the icon's left half is red
  icon->rectangle({15, 10, 5, 5}, /*color=*/0x0000FF);  // the right half is blue
  const auto otherIcon = std::make_shared<runtime::Shape>();
  otherIcon->rectangle({0, 0, 9, 9});
  const int width = 20, height = 40;

  const auto small = cache.getCachedBakedObject(*icon, width, height);
  const int leftHalf = 5, rightHalf = 15, lowerEdge = height - 1, upperEdge = 0;
  EXPECT_EQ(small->picture()->pixel(leftHalf, lowerEdge), opaqueRed) << "the icon should fill the picture";
  EXPECT_EQ(small->picture()->pixel(rightHalf, upperEdge), opaqueBlue) << "the icon should fill the picture";
  EXPECT_EQ(cache.getCachedBakedObject(*icon, width, height), small) << "the picture should be cached";
  EXPECT_NE(cache.getCachedBakedObject(*otherIcon, width, height), small)
      << "each object should have its own picture";

  // This picture alone has 4 MB, which is the cache's limit. So the next call clears the cache.
  const auto large = cache.getCachedBakedObject(*icon, 1024, 1024);
  EXPECT_EQ(large->width(), 1024);
  EXPECT_NE(cache.getCachedBakedObject(*icon, width, height), small)
      << "the full cache should have been cleared";
  EXPECT_EQ(small->picture()->pixel(leftHalf, lowerEdge), opaqueRed) << "pictures in use should stay valid";
}

// Shapes in a box get a black shadow, which is 10 further down.
class BakedFilters : public testing::Test {
 protected:
  BakedFilters() {
    shadow->color = 0;
    shadow->strength = 20;
    shadow->offset = {0, 10};
  }
  // Returns the colour that the image shows at a point of the box.
  static std::uint32_t colorAt(runtime::Point inBox, const runtime::Image& image) {
    const runtime::Point point = inBox - image.position();
    return image.texture->picture()->pixel(static_cast<int>(point.x), static_cast<int>(point.y));
  }

  runtime::Application application{{.display = runtime::Application::Display::offscreen}};
  const std::shared_ptr<runtime::Glow> shadow = std::make_shared<runtime::Glow>();
  runtime::Container box;
};

TEST_F(BakedFilters, bakedPictureContainsTheShapeAndItsShadow) {
  auto& shape = box.make<runtime::Shape>();
  shape.rectangle({100, 50, 10, 10}, 0xFF0000);

  const ImagePtr baked = BakeWithFilter(application, shape, shadow);

  const runtime::Point onShape{105, 55}, belowShape{105, 65}, besideTopOfShape{98, 51};
  EXPECT_EQ(colorAt(onShape, *baked), opaqueRed) << "the shape should stay in its place";
  EXPECT_EQ(colorAt(belowShape, *baked), opaqueBlack) << "the shadow should be visible here";
  EXPECT_EQ(colorAt(besideTopOfShape, *baked), transparent) << "the shadow should only begin further down";
}

TEST_F(BakedFilters, firstShapeIsReplacedByItsFilteredPicture) {
  auto& shape = box.make<runtime::Shape>();
  shape.rectangle({100, 50, 10, 10}, 0xFF0000);
  shape.setScale(2);  // the shape now covers x = 200 to 220 and y = 100 to 120
  const runtime::Point onShape{210, 110};
  box.make<runtime::Image>();  // a second child, which isn't a shape

  EXPECT_TRUE(ApplyFilterToBackground(application, box, shadow));
  const auto& filteredPicture = static_cast<runtime::Image&>(box.childAt(0));
  EXPECT_EQ(colorAt(onShape, filteredPicture), opaqueRed);

  EXPECT_FALSE(ApplyFilterToBackground(application, box, shadow)) << "no shape should be left";
}

// The first two of three blue squares are replaced by a picture of both with their shadow. The caller can
// move this picture down, here by 5.
TEST_F(BakedFilters, chosenChildrenAreReplacedByOneFilteredPictureBelowTheOthers) {
  box.make<runtime::Image>();  // the first child, which stays
  for (const double x : {0, 20, 40}) box.make<runtime::Shape>().rectangle({x, 100, 10, 10}, 0x0000FF);
  const runtime::Point onFirstSquare{5, 105}, onSecondSquare{25, 105};

  // The children are removed one by one. Without the first square, the second one has the same index.
  const std::vector<int> indexesOfSquares{1, 1};
  ApplyFilterToExtractedBackground(application, box, shadow, indexesOfSquares, /*yOffset=*/5);

  EXPECT_EQ(box.numChildren(), 4 - 2 + 1) << "one picture should replace two of the four children";
  const auto& picture = static_cast<runtime::Image&>(box.childAt(0));
  const runtime::Point toPicture{0, 5}, toShadow{0, 10};
  EXPECT_EQ(colorAt(onSecondSquare + toPicture, picture), opaqueBlue);
  EXPECT_EQ(colorAt(onFirstSquare + toPicture + toShadow, picture), opaqueBlack);
}

}  // namespace gui
