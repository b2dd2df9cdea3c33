#include "gui/baked_objects_cache.h"

#include <gtest/gtest.h>

#include "gui/tools.h"
#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

constexpr std::uint32_t transparent = 0, opaqueBlack = 0xFF000000, opaqueRed = 0xFFFF0000,
                        opaqueBlue = 0xFF0000FF;

TEST(BakedObjects, bakedObjectsAreCachedBySizeUntilTheCacheIsFull) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  BackedObjectsCache cache(application);
  const auto icon = std::make_shared<runtime::Shape>(), other = std::make_shared<runtime::Shape>();
  icon->rectangle({10, 10, 5, 5}, 0xFF0000).rectangle({15, 10, 5, 5}, 0x0000FF);  // red left, blue right
  other->rectangle({0, 0, 9, 9});

  const auto small = cache.getCachedBakedObject(*icon, 20, 40);
  EXPECT_EQ(small->picture()->pixel(5, 39), opaqueRed) << "the icon should be stretched to the lower edge";
  EXPECT_EQ(small->picture()->pixel(15, 0), opaqueBlue) << "the icon should be stretched to the upper edge";
  EXPECT_EQ(cache.getCachedBakedObject(*icon, 20, 40), small) << "the picture should be cached";
  EXPECT_NE(cache.getCachedBakedObject(*other, 20, 40), small) << "each object has its own picture";

  // This picture alone has 4 MB, which is the cache's limit. So the next call clears the cache.
  const auto large = cache.getCachedBakedObject(*icon, 1024, 1024);
  EXPECT_EQ(large->width(), 1024);
  EXPECT_NE(cache.getCachedBakedObject(*icon, 20, 40), small) << "the full cache should have been cleared";
  EXPECT_EQ(small->picture()->pixel(5, 39), opaqueRed) << "pictures in use should stay valid";
}

// Red and blue shapes in a box get a black shadow, which is 10 further down.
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
  EXPECT_EQ(colorAt({105, 55}, *baked), opaqueRed) << "the shape should stay in its place";
  EXPECT_EQ(colorAt({105, 65}, *baked), opaqueBlack) << "the shadow should be below the shape";
  EXPECT_EQ(colorAt({98, 51}, *baked), transparent) << "there should be no shadow beside the shape's top";
}

TEST_F(BakedFilters, firstShapeIsReplacedByItsFilteredPicture) {
  auto& shape = box.make<runtime::Shape>();
  shape.rectangle({100, 50, 10, 10}, 0xFF0000);
  shape.setScale(2);  // it now covers 200 to 220 by 100 to 120
  box.make<runtime::Image>();
  EXPECT_TRUE(ApplyFilterToBackground(application, box, shadow));
  EXPECT_EQ(colorAt({210, 110}, static_cast<runtime::Image&>(box.childAt(0))), opaqueRed);
  EXPECT_FALSE(ApplyFilterToBackground(application, box, shadow)) << "no shape should be left";
}

TEST_F(BakedFilters, chosenChildrenAreReplacedByOneFilteredPictureBelowTheOthers) {
  for (int i = 0; i < 2; ++i) box.make<runtime::Image>();
  for (const double x : {0, 20, 40}) box.make<runtime::Shape>().rectangle({x, 300, 10, 10}, 0x0000FF);
  // Extracts the first two shapes: when the first one has been removed, the second one has its index.
  const std::vector<int> firstTwoShapes{2, 2};
  const double movedDown = 5;
  ApplyFilterToExtractedBackground(application, box, shadow, firstTwoShapes, movedDown);
  EXPECT_EQ(box.numChildren(), 5 - 2 + 1) << "one picture should replace two of the five children";
  const auto& extracted = static_cast<runtime::Image&>(box.childAt(0));
  EXPECT_EQ(colorAt({25, 305 + movedDown}, extracted), opaqueBlue) << "the second shape";
  EXPECT_EQ(colorAt({5, 315 + movedDown}, extracted), opaqueBlack)
      << "the shadow of the first shape, 10 below it";
}

}  // namespace gui
