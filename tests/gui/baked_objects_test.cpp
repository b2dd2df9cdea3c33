#include "gui/baked_objects_cache.h"

#include <gtest/gtest.h>

#include "gui/tools.h"
#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

TEST(BakedObjects, bakedObjectsAreCachedBySizeUntilTheCacheIsFull) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  BackedObjectsCache cache(application);
  const auto icon = std::make_shared<runtime::Shape>(), other = std::make_shared<runtime::Shape>();
  icon->rectangle({10, 10, 5, 5}, 0xFF0000).rectangle({15, 10, 5, 5}, 0x0000FF);
  other->rectangle({0, 0, 9, 9});

  const auto small = cache.getCachedBakedObject(*icon, 20, 40);
  EXPECT_EQ(small->picture()->pixel(5, 39), 0xFFFF0000) << "the object fills the picture";
  EXPECT_EQ(small->picture()->pixel(15, 0), 0xFF0000FF);
  EXPECT_EQ(cache.getCachedBakedObject(*icon, 20, 40), small);
  EXPECT_NE(cache.getCachedBakedObject(*other, 20, 40), small);
  const auto large = cache.getCachedBakedObject(*icon, 1024, 1024);
  EXPECT_EQ(large->width(), 1024);
  EXPECT_NE(cache.getCachedBakedObject(*icon, 20, 40), small) << "4 MB were full, so the cache was cleared";
  EXPECT_EQ(small->picture()->pixel(5, 39), 0xFFFF0000) << "pictures in use stay valid";
}

TEST(BakedObjects, filtersAreAppliedToBakedPictures) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  const auto pixel = [](const runtime::Image& image, runtime::Point inParent) {
    const runtime::Point point = inParent - image.position();
    return image.texture->picture()->pixel(static_cast<int>(point.x), static_cast<int>(point.y));
  };
  const auto shadow = std::make_shared<runtime::Glow>();
  shadow->color = 0;
  shadow->strength = 20;
  shadow->offset = {0, 10};

  runtime::Container box;
  auto& frame = box.make<runtime::Shape>();
  frame.rectangle({100, 50, 10, 10}, 0xFF0000);
  const ImagePtr baked = BakeWithFilter(application, frame, shadow);
  EXPECT_EQ(pixel(*baked, {105, 55}), 0xFFFF0000);
  EXPECT_EQ(pixel(*baked, {105, 65}), 0xFF000000) << "the shadow is below the shape";
  EXPECT_EQ(pixel(*baked, {98, 51}), 0u);

  box.make<runtime::Image>();
  frame.setScale(2);
  EXPECT_TRUE(ApplyFilterToBackground(application, box, shadow));
  EXPECT_EQ(pixel(static_cast<runtime::Image&>(box.childAt(0)), {210, 110}), 0xFFFF0000);
  EXPECT_FALSE(ApplyFilterToBackground(application, box, shadow)) << "no shape is left";

  for (const double x : {0, 20, 40}) box.make<runtime::Shape>().rectangle({x, 300, 10, 10}, 0x0000FF);
  ApplyFilterToExtractedBackground(application, box, shadow, {2, 2}, 5);
  EXPECT_EQ(box.numChildren(), 4);
  const auto& extracted = static_cast<runtime::Image&>(box.childAt(0));
  EXPECT_EQ(pixel(extracted, {25, 310}), 0xFF0000FF);
  EXPECT_EQ(pixel(extracted, {5, 320}), 0xFF000000);
}

}  // namespace gui
