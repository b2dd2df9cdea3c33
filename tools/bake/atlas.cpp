#include "atlas.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/rectangle_packer.h"

using runtime::Rectangle;

namespace {

constexpr int padding = 2;  // pixels between frames, so that none shows the edge of its neighbour

// Returns the smallest rectangle that contains all visible pixels of a picture. If it has none, the width and
// height aren't positive.
Rectangle visiblePart(const Surface& picture) {
  cairo_surface_flush(picture.get());  // finishes drawing
  const int width = widthOf(picture);
  const int height = heightOf(picture);
  const unsigned char* bytes = cairo_image_surface_get_data(picture.get());
  const int bytesPerRow = cairo_image_surface_get_stride(picture.get());
  int left = width;
  int top = height;
  int right = 0;
  int bottom = 0;
  for (int y = 0; y < height; ++y) {
    const auto* row = reinterpret_cast<const std::uint32_t*>(bytes + y * bytesPerRow);
    for (int x = 0; x < width; ++x) {
      if (row[x] == 0) continue;  // transparent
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
  const double left = std::floor(box.x * scale);
  const double top = std::floor(box.y * scale);
  const double right = std::ceil(box.right() * scale);
  const double bottom = std::ceil(box.bottom() * scale);
  return {left, top, right - left, bottom - top};
}

// How the frames are arranged. The vectors have an element for each frame.
struct Arrangement {
  double scale = 1;
  std::vector<Rectangle> visibleParts;   // of the scaled frames, in pixels from the frame's upper left corner
  std::vector<Rectangle> placesInAtlas;  // where these parts are drawn
};

// Arranges frames, of which only these parts are visible, at this scale. Returns nothing if they don't fit.
std::optional<Arrangement> tryToArrange(const std::vector<Rectangle>& unscaledParts, double scale, int width,
                                        int height) {
  Arrangement arrangement{scale, {}, {}};
  runtime::RectanglePacker packer(width, height, padding);
  const int numFrames = static_cast<int>(unscaledParts.size());
  for (int frame = 0; frame < numFrames; ++frame) {
    const Rectangle part = scaled(unscaledParts[frame], scale);
    packer.insert(static_cast<int>(part.width), static_cast<int>(part.height), /*id=*/frame);
    arrangement.visibleParts.push_back(part);
  }
  const auto framesWithoutPlace = packer.pack();
  if (!framesWithoutPlace.empty()) return {};

  for (int frame = 0; frame < numFrames; ++frame) arrangement.placesInAtlas.push_back(packer.get(frame));
  return arrangement;
}

// Shrinks the frames until they fit.
Arrangement arrange(const std::vector<AtlasFrame>& frames, int width, int height) {
  std::vector<Rectangle> unscaledParts;
  for (const AtlasFrame& frame : frames) {
    const Rectangle part = visiblePart(frame.picture);
    if (part.empty()) throw std::runtime_error(frame.name + ": the picture is empty");
    unscaledParts.push_back(part);
  }

  double scale = 1;
  while (true) {
    const std::optional<Arrangement> arrangement = tryToArrange(unscaledParts, scale, width, height);
    if (arrangement) return *arrangement;
    if (scale < 0.1)
      throw std::runtime_error(frames[0].name + ": the animation's frames don't fit on one sheet");
    scale *= 0.99;
  }
}

// Draws the visible part of each frame at its place in the atlas.
Surface drawAtlas(const std::vector<AtlasFrame>& frames, const Arrangement& arrangement, int width,
                  int height) {
  Surface picture = newSurface(width, height);
  cairo_t* canvas = cairo_create(picture.get());
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const Rectangle& inFrame = arrangement.visibleParts[i];
    const Rectangle& inAtlas = arrangement.placesInAtlas[i];
    cairo_save(canvas);
    cairo_rectangle(canvas, inAtlas.x, inAtlas.y, inAtlas.width, inAtlas.height);
    cairo_clip(canvas);
    // Moves the whole frame so that its visible part is at the right place.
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
  const auto writeFloat = [&](double number) { runtime::put(table, static_cast<float>(number)); };
  const auto writeEdges = [&](const Rectangle& box) {
    writeFloat(box.x / atlasWidth);
    writeFloat(box.y / atlasHeight);
    writeFloat(box.right() / atlasWidth);
    writeFloat(box.bottom() / atlasHeight);
  };
  runtime::put(table, static_cast<std::int16_t>(frames.size()));
  writeFloat(duration);

  const Rectangle& firstPart = arrangement.visibleParts[0];
  const double frameWidth = widthOf(frames[0].picture) * arrangement.scale;
  const double frameHeight = heightOf(frames[0].picture) * arrangement.scale;
  writeEdges(firstPart);
  writeFloat(frameWidth / atlasWidth);
  writeFloat(frameHeight / atlasHeight);

  for (std::size_t i = 0; i < frames.size(); ++i) {
    writeEdges(arrangement.placesInAtlas[i]);
    const Rectangle& part = arrangement.visibleParts[i];
    const double distanceX = part.x - firstPart.x;
    const double distanceY = part.y - firstPart.y;
    writeFloat(distanceX / firstPart.width);
    writeFloat(distanceY / firstPart.height);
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
  double width = 0;
  double height = 0;
  for (const Rectangle& place : arrangement.placesInAtlas) {
    width = std::max(width, place.right());
    height = std::max(height, place.bottom());
  }
  if (powersOfTwo) {
    width = std::bit_ceil(static_cast<unsigned>(width));  // such as 256 for 200
    height = std::bit_ceil(static_cast<unsigned>(height));
  }
  Surface picture = drawAtlas(frames, arrangement, static_cast<int>(width), static_cast<int>(height));
  const std::string layout = layoutOf(frames, arrangement, width, height, duration);
  return {std::move(picture), layout};
}
