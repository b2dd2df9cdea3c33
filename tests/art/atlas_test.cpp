// Packed frames are drawn where they were in their own pictures.
#include "atlas.h"

#include <gtest/gtest.h>

#include "core/frame_layout.h"

using runtime::Rectangle;

static constexpr int frameWidth = 100, frameHeight = 80;

// Creates a transparent frame with a red rectangle. The red ranges from 0 to 1.
static AtlasFrame frameWithRectangle(const std::string& name, const Rectangle& filled, double red) {
  AtlasFrame frame{name, newSurface(frameWidth, frameHeight)};
  cairo_t* canvas = cairo_create(frame.picture.get());
  cairo_set_source_rgb(canvas, red, 0, 0);
  cairo_rectangle(canvas, filled.x, filled.y, filled.width, filled.height);
  cairo_fill(canvas);
  cairo_destroy(canvas);
  return frame;
}

// Returns the red of a pixel, 0 to 255.
static unsigned char redAt(cairo_surface_t* picture, int x, int y) {
  const int bytesPerRow = cairo_image_surface_get_stride(picture);
  const unsigned char* row = cairo_image_surface_get_data(picture) + y * bytesPerRow;
  const unsigned char* pixel = row + 4 * x;
  return pixel[2];  // after blue and green
}

// Each frame is transparent except for a rectangle, which has a red of its own: a third, two thirds or all of
// it. Only the rectangles are packed.
TEST(Atlas, packedFramesAreDrawnAtTheirOriginalPlaces) {
  const Rectangle rectangles[] = {{20, 10, 40, 50}, {0, 0, 100, 80}, {90, 70, 10, 10}};
  std::vector<AtlasFrame> frames;
  frames.push_back(frameWithRectangle("f0", rectangles[0], /*red=*/1 / 3.0));
  frames.push_back(frameWithRectangle("f1", rectangles[1], /*red=*/2 / 3.0));
  frames.push_back(frameWithRectangle("f2", rectangles[2], /*red=*/1));

  for (const int maxSize : {200, 64}) {  // the second is too small, so the frames shrink
    const Atlas atlas = packAtlas(frames, maxSize, maxSize, /*duration=*/1.5);
    const double width = cairo_image_surface_get_width(atlas.picture.get());
    const double height = cairo_image_surface_get_height(atlas.picture.get());
    EXPECT_LE(width, maxSize);
    EXPECT_LE(height, maxSize);

    const bool containsNames = true;  // of the frames, such as "f0.png"
    const core::FrameLayout layout(atlas.layout, {width, height}, containsNames);
    EXPECT_EQ(layout.duration(), 1.5);
    for (int i = 0; i < 3; ++i) {
      SCOPED_TRACE("frame " + std::to_string(i) + " in an atlas of " + std::to_string(maxSize));
      EXPECT_EQ(layout.element("f" + std::to_string(i) + ".png"), i);

      // If the frames were shrunk to half their size, each pixel of the atlas would cover two of the frame.
      const double shrunkFrameWidth = layout.fullSize().x;  // with the transparent edges
      const double pixelOfAtlas = frameWidth / shrunkFrameWidth;
      // Edges are rounded to whole pixels of the atlas, and the frame's size by half a pixel at most.
      const double edgeTolerance = 1.5 * pixelOfAtlas;
      const Rectangle drawn = layout.place(i, {0, 0, frameWidth, frameHeight});
      EXPECT_NEAR(drawn.x, rectangles[i].x, edgeTolerance);
      EXPECT_NEAR(drawn.y, rectangles[i].y, edgeTolerance);
      EXPECT_NEAR(drawn.width, rectangles[i].width, 2 * pixelOfAtlas) << "both edges are rounded";
      EXPECT_NEAR(drawn.height, rectangles[i].height, 2 * pixelOfAtlas);

      const runtime::Point middle = layout.texture(i).center();  // from 0 to 1
      const int column = static_cast<int>(middle.x * width);
      const int row = static_cast<int>(middle.y * height);
      const int redOfFrame = 255 / 3 * (i + 1);
      EXPECT_EQ(redAt(atlas.picture.get(), column, row), redOfFrame)
          << "the layout refers to another frame's part of the atlas";
    }
  }
}

TEST(Atlas, transparentFramesCannotBePacked) {
  std::vector<AtlasFrame> frames;
  frames.push_back({"transparent", newSurface(9, 9)});

  EXPECT_THROW(packAtlas(frames, 64, 64, /*duration=*/1), std::runtime_error);
}
