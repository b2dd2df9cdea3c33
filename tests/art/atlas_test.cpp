// Packed frames are drawn where they were in their own pictures.
#include "atlas.h"

#include <gtest/gtest.h>

#include "core/frame_layout.h"

using runtime::Rectangle;

static AtlasFrame frame(const std::string& name, const Rectangle& filled, double red) {
  AtlasFrame frame{name, newSurface(100, 80)};
  cairo_t* canvas = cairo_create(frame.picture.get());
  cairo_set_source_rgb(canvas, red, 0, 0);
  cairo_rectangle(canvas, filled.x, filled.y, filled.width, filled.height);
  cairo_fill(canvas);
  cairo_destroy(canvas);
  return frame;
}

TEST(Atlas, packedFramesAreDrawnAtTheirOriginalPlaces) {
  const Rectangle filled[] = {{20, 10, 40, 50}, {0, 0, 100, 80}, {90, 70, 10, 10}};
  for (const int room : {200, 64}) {  // the second is too small, so the frames shrink
    std::vector<AtlasFrame> frames;
    for (int i = 0; i < 3; ++i) frames.push_back(frame("f" + std::to_string(i), filled[i], (i + 1) / 3.0));
    const Atlas atlas = packAtlas(frames, room, room, 1.5);
    const double width = cairo_image_surface_get_width(atlas.picture.get());
    const double height = cairo_image_surface_get_height(atlas.picture.get());
    EXPECT_LE(width, room);
    EXPECT_LE(height, room);

    const core::FrameLayout layout(atlas.layout, {width, height}, true);
    EXPECT_EQ(layout.duration(), 1.5);
    const double pixel = 100 / layout.fullSize().x;
    for (int i = 0; i < 3; ++i) {
      SCOPED_TRACE(std::to_string(room) + " frame " + std::to_string(i));
      EXPECT_EQ(layout.element("f" + std::to_string(i) + ".png"), i);
      const Rectangle place = layout.place(i, {0, 0, 100, 80});
      EXPECT_NEAR(place.x, filled[i].x, 1.5 * pixel);
      EXPECT_NEAR(place.y, filled[i].y, 1.5 * pixel);
      EXPECT_NEAR(place.width, filled[i].width, 2.1 * pixel);
      EXPECT_NEAR(place.height, filled[i].height, 2.1 * pixel);
      const Rectangle& texture = layout.texture(i);
      const auto* row =
          cairo_image_surface_get_data(atlas.picture.get()) +
          static_cast<int>(texture.center().y * height) * cairo_image_surface_get_stride(atlas.picture.get());
      EXPECT_EQ(row[static_cast<int>(texture.center().x * width) * 4 + 2], 85 * (i + 1));
    }
  }
  std::vector<AtlasFrame> empty;
  empty.push_back({"empty", newSurface(9, 9)});
  EXPECT_THROW(packAtlas(empty, 64, 64, 1), std::runtime_error);
}
