#include "gui/baked_objects_cache.h"

#include <gtest/gtest.h>

#include "runtime/shape.h"

namespace gui {

TEST(BakedObjects, areDrawnOnceForEachSizeAndMakeRoomInTime) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  BackedObjectsCache cache(application);
  const auto icon = std::make_shared<runtime::Shape>(), other = std::make_shared<runtime::Shape>();
  icon->rectangle({10, 10, 5, 5}, 0xFF0000).rectangle({15, 10, 5, 5}, 0x0000FF);
  other->rectangle({0, 0, 9, 9});

  const auto small = cache.getCachedBakedObject(*icon, 20, 40);
  EXPECT_EQ(small->picture()->pixel(5, 39), 0xFFFF0000) << "it fills the picture";
  EXPECT_EQ(small->picture()->pixel(15, 0), 0xFF0000FF);
  EXPECT_EQ(cache.getCachedBakedObject(*icon, 20, 40), small);
  EXPECT_NE(cache.getCachedBakedObject(*other, 20, 40), small);
  const auto large = cache.getCachedBakedObject(*icon, 1024, 1024);
  EXPECT_EQ(large->width(), 1024);
  EXPECT_NE(cache.getCachedBakedObject(*icon, 20, 40), small) << "4 MB are full, so it began anew";
  EXPECT_EQ(small->picture()->pixel(5, 39), 0xFFFF0000) << "whoever shows one keeps it";
}

}  // namespace gui
