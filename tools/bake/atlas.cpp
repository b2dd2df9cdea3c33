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

// The smallest rectangle that contains all visible pixels of a picture
Rectangle trim(const Surface& picture) {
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

// The scaled box, extended to whole pixels
Rectangle scaled(const Rectangle& box, double scale) {
  const double left = std::floor(box.x * scale), top = std::floor(box.y * scale);
  return {left, top, std::ceil(box.right() * scale) - left, std::ceil(box.bottom() * scale) - top};
}

}  // namespace

Atlas packAtlas(const std::vector<AtlasFrame>& frames, int width, int height, double duration,
                bool powersOfTwo) {
  std::vector<Rectangle> trimmed;
  for (const AtlasFrame& frame : frames) {
    trimmed.push_back(trim(frame.picture));
    if (trimmed.back().empty()) throw std::runtime_error(frame.name + ": the picture is empty");
  }

  runtime::RectanglePacker packer(width, height, padding);
  double scale = 1;
  for (;; scale *= 0.99) {
    packer = runtime::RectanglePacker(width, height, padding);
    for (std::size_t i = 0; i < frames.size(); ++i) {
      const Rectangle box = scaled(trimmed[i], scale);
      packer.insert(static_cast<int>(box.width), static_cast<int>(box.height), static_cast<int>(i));
    }
    if (packer.pack().empty()) break;
    if (scale < 0.1)
      throw std::runtime_error(frames[0].name + ": the animation's frames don't fit on one sheet");
  }
  double right = 0, bottom = 0;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    right = std::max(right, packer.get(static_cast<int>(i)).right());
    bottom = std::max(bottom, packer.get(static_cast<int>(i)).bottom());
  }

  if (powersOfTwo) {
    right = std::bit_ceil(static_cast<unsigned>(right));
    bottom = std::bit_ceil(static_cast<unsigned>(bottom));
  }

  Atlas atlas{newSurface(static_cast<int>(right), static_cast<int>(bottom)), {}};
  std::string table;
  const auto write = [&table](auto... numbers) { (runtime::put(table, numbers), ...); };
  const Rectangle first = scaled(trimmed[0], scale);
  write(static_cast<std::int16_t>(frames.size()), static_cast<float>(duration), float(first.x / right),
        float(first.y / bottom), float(first.right() / right), float(first.bottom() / bottom),
        float(cairo_image_surface_get_width(frames[0].picture.get()) * scale / right),
        float(cairo_image_surface_get_height(frames[0].picture.get()) * scale / bottom));
  cairo_t* canvas = cairo_create(atlas.picture.get());
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const Rectangle box = scaled(trimmed[i], scale), place = packer.get(static_cast<int>(i));
    write(float(place.x / right), float(place.y / bottom), float(place.right() / right),
          float(place.bottom() / bottom), float((box.x - first.x) / first.width),
          float((box.y - first.y) / first.height));
    cairo_save(canvas);
    cairo_rectangle(canvas, place.x, place.y, place.width, place.height);
    cairo_clip(canvas);
    cairo_translate(canvas, place.x - box.x, place.y - box.y);
    cairo_scale(canvas, scale, scale);
    cairo_set_source_surface(canvas, frames[i].picture.get(), 0, 0);
    cairo_pattern_set_filter(cairo_get_source(canvas), CAIRO_FILTER_BEST);
    cairo_paint(canvas);
    cairo_restore(canvas);
  }
  cairo_destroy(canvas);
  for (const AtlasFrame& frame : frames) {
    const std::string name = frame.name + ".png";
    write(static_cast<std::int8_t>(name.size()));
    table += name;
  }
  atlas.layout = runtime::toBase91(runtime::deflate(table));
  return atlas;
}
