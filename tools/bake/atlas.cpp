#include "atlas.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <stdexcept>

#include "runtime/bytes.h"
#include "runtime/texture.h"

using runtime::Rectangle;

namespace {

constexpr int padding = 2;  // pixels between frames, so that none shows the edge of its neighbour

// Returns the smallest rectangle that contains all visible pixels of a picture.
Rectangle visiblePart(const Surface& picture) {
  cairo_surface_flush(picture.get());
  const int width = cairo_image_surface_get_width(picture.get());
  const int height = cairo_image_surface_get_height(picture.get());
  const unsigned char* bytes = cairo_image_surface_get_data(picture.get());
  int left = width, top = height, right = 0, bottom = 0;
  for (int y = 0; y < height; ++y) {
    const auto* row =
        reinterpret_cast<const std::uint32_t*>(bytes + y * cairo_image_surface_get_stride(picture.get()));
    for (int x = 0; x < width; ++x) {
      if (row[x] == 0) continue;
      left = std::min(left, x);
      right = std::max(right, x + 1);
      top = std::min(top, y);
      bottom = y + 1;
    }
  }
  return {double(left), double(top), double(right - left), double(bottom - top)};
}

// Returns the scaled box, extended to whole pixels.
Rectangle scaled(const Rectangle& box, double scale) {
  const double left = std::floor(box.x * scale), top = std::floor(box.y * scale);
  return {left, top, std::ceil(box.right() * scale) - left, std::ceil(box.bottom() * scale) - top};
}

// How the frames are arranged. The vectors have an element for each frame.
struct Arrangement {
  double scale = 1;
  std::vector<Rectangle> visibleParts;   // of the scaled frames, in pixels from the frame's upper left corner
  std::vector<Rectangle> placesInAtlas;  // where these parts are drawn
};

// Shrinks the frames until they fit.
Arrangement arrange(const std::vector<AtlasFrame>& frames, int width, int height) {
  std::vector<Rectangle> unscaledParts;
  for (const AtlasFrame& frame : frames) {
    unscaledParts.push_back(visiblePart(frame.picture));
    if (unscaledParts.back().empty()) throw std::runtime_error(frame.name + ": the picture is empty");
  }

  for (double scale = 1;; scale *= 0.99) {
    Arrangement arrangement{scale, {}, {}};
    runtime::RectanglePacker packer(width, height, padding);
    for (std::size_t i = 0; i < frames.size(); ++i) {
      const Rectangle part = scaled(unscaledParts[i], scale);
      packer.insert(static_cast<int>(part.width), static_cast<int>(part.height), static_cast<int>(i));
      arrangement.visibleParts.push_back(part);
    }
    const bool isComplete = packer.pack().empty();
    if (isComplete) {
      for (std::size_t i = 0; i < frames.size(); ++i)
        arrangement.placesInAtlas.push_back(packer.get(static_cast<int>(i)));
      return arrangement;
    }
    if (scale < 0.1)
      throw std::runtime_error(frames[0].name + ": the animation's frames don't fit on one sheet");
  }
}

Surface drawAtlas(const std::vector<AtlasFrame>& frames, const Arrangement& arrangement, int width,
                  int height) {
  Surface picture = newSurface(width, height);
  cairo_t* canvas = cairo_create(picture.get());
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const Rectangle &inFrame = arrangement.visibleParts[i], &inAtlas = arrangement.placesInAtlas[i];
    cairo_save(canvas);
    cairo_rectangle(canvas, inAtlas.x, inAtlas.y, inAtlas.width, inAtlas.height);
    cairo_clip(canvas);
    cairo_translate(canvas, inAtlas.x - inFrame.x, inAtlas.y - inFrame.y);
    cairo_scale(canvas, arrangement.scale, arrangement.scale);
    cairo_set_source_surface(canvas, frames[i].picture.get(), 0, 0);
    cairo_pattern_set_filter(cairo_get_source(canvas), CAIRO_FILTER_BEST);
    cairo_paint(canvas);
    cairo_restore(canvas);
  }
  cairo_destroy(canvas);
  return picture;
}

// Returns the table that core::FrameLayout reads:
//   the number of frames, and the duration of all in seconds
//   the first frame: edges (left, top, right, bottom) of its visible part in this frame, and the frame's size
//   each frame: edges of its place in the atlas, and the distance of its visible part from the first frame's
//   each frame: length of its file name, and the name
// The distances are divided by the size of the first visible part, and all else by the size of the atlas.
std::string layoutOf(const std::vector<AtlasFrame>& frames, const Arrangement& arrangement, double atlasWidth,
                     double atlasHeight, double duration) {
  std::string table;
  const auto writeFloats = [&](auto... numbers) { (runtime::put(table, static_cast<float>(numbers)), ...); };
  const auto writeEdges = [&](const Rectangle& box) {
    writeFloats(box.x / atlasWidth, box.y / atlasHeight, box.right() / atlasWidth,
                box.bottom() / atlasHeight);
  };
  runtime::put(table, static_cast<std::int16_t>(frames.size()));
  writeFloats(duration);

  const Rectangle& firstPart = arrangement.visibleParts[0];
  const double frameWidth = cairo_image_surface_get_width(frames[0].picture.get()) * arrangement.scale;
  const double frameHeight = cairo_image_surface_get_height(frames[0].picture.get()) * arrangement.scale;
  writeEdges(firstPart);
  writeFloats(frameWidth / atlasWidth, frameHeight / atlasHeight);

  for (std::size_t i = 0; i < frames.size(); ++i) {
    writeEdges(arrangement.placesInAtlas[i]);
    const Rectangle& part = arrangement.visibleParts[i];
    const double distanceX = part.x - firstPart.x, distanceY = part.y - firstPart.y;
    writeFloats(distanceX / firstPart.width, distanceY / firstPart.height);
  }
  for (const AtlasFrame& frame : frames) {
    const std::string fileName = frame.name + ".png";
    runtime::put(table, static_cast<std::int8_t>(fileName.size()));
    table += fileName;
  }
  return runtime::toBase91(runtime::deflate(table));
}

}  // namespace

Atlas packAtlas(const std::vector<AtlasFrame>& frames, int maxWidth, int maxHeight, double duration,
                bool powersOfTwo) {
  const Arrangement arrangement = arrange(frames, maxWidth, maxHeight);
  double width = 0, height = 0;
  for (const Rectangle& part : arrangement.placesInAtlas) {
    width = std::max(width, part.right());
    height = std::max(height, part.bottom());
  }
  if (powersOfTwo) {
    width = std::bit_ceil(static_cast<unsigned>(width));
    height = std::bit_ceil(static_cast<unsigned>(height));
  }
  return {drawAtlas(frames, arrangement, static_cast<int>(width), static_cast<int>(height)),
          layoutOf(frames, arrangement, width, height, duration)};
}
