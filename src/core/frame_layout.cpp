#include "core/frame_layout.h"

#include <cmath>
#include <cstdint>
#include <stdexcept>

#include "runtime/bytes.h"

namespace core {

static double rounded(double value) { return std::floor(value + 0.5); }

static runtime::Point readPoint(runtime::ByteReader& reader) {
  const double x = reader.read<float>(), y = reader.read<float>();
  return {x, y};
}

static runtime::Rectangle readRectangle(runtime::ByteReader& reader) {
  const runtime::Point topLeft = readPoint(reader), bottomRight = readPoint(reader);
  return {topLeft.x, topLeft.y, bottomRight.x - topLeft.x, bottomRight.y - topLeft.y};
}

// The table contains the number of frames, their duration, the first frame's visible part, the full size, and
// then each frame's part of the picture and its offset. All sizes are fractions of the picture's size.
FrameLayout::FrameLayout(std::string_view table, runtime::Point pictureSize, bool named)
    : picturePixels_(pictureSize) {
  const std::string bytes = runtime::inflate(runtime::fromBase91(table));
  runtime::ByteReader reader(bytes);
  const int count = reader.read<std::int16_t>();
  if (count < 0) throw std::runtime_error("a frame layout with " + std::to_string(count) + " frames");
  duration_ = reader.read<float>();

  // Converts the first frame's visible part to whole pixels.
  const runtime::Rectangle visible = readRectangle(reader);
  const double left = rounded(visible.x * pictureSize.x), right = rounded(visible.right() * pictureSize.x);
  const double top = rounded(visible.y * pictureSize.y), bottom = rounded(visible.bottom() * pictureSize.y);
  firstVisiblePixels_ = {left, top, right - left, bottom - top};

  const runtime::Point fullSize = readPoint(reader);
  fullPixels_ = {rounded(fullSize.x * pictureSize.x), rounded(fullSize.y * pictureSize.y)};
  const bool hasSize = fullPixels_.x > 0 && fullPixels_.y > 0;
  if (count > 0 && !hasSize) throw std::runtime_error("a frame layout of no size");

  for (int i = 0; i < count; ++i) {
    const runtime::Rectangle texture = readRectangle(reader);
    frames_.push_back({texture, readPoint(reader)});
  }
  if (!named) return;
  for (int i = 0; i < count; ++i) {
    const int length = reader.read<std::int8_t>();
    if (length < 0) throw std::runtime_error("a frame layout with a broken name");
    frameIndexes_.insert_or_assign(std::string(reader.take(length)), i);
  }
}

int FrameLayout::element(const std::string& name) const {
  const auto found = frameIndexes_.find(name);
  return found == frameIndexes_.end() ? 0 : found->second;
}

runtime::Rectangle FrameLayout::place(int frame, const runtime::Rectangle& box) const {
  const auto& [pictureShare, offsetShare] = frames_.at(frame);
  // Where the visible part begins in the whole frame, in pixels. Offsets are shares of the first one's size.
  const double left = firstVisiblePixels_.x + offsetShare.x * firstVisiblePixels_.width;
  const double top = firstVisiblePixels_.y + offsetShare.y * firstVisiblePixels_.height;
  // Computed as if the picture were one pixel smaller, so that the next frame's edge isn't drawn.
  const double width = (picturePixels_.x - 1) * pictureShare.width;
  const double height = (picturePixels_.y - 1) * pictureShare.height;

  // Scales the whole frame to the box. A negative size of the box doesn't mirror it.
  const double scaleX = std::abs(box.width) / fullPixels_.x, scaleY = std::abs(box.height) / fullPixels_.y;
  return {box.x + left * scaleX, box.y + top * scaleY, width * scaleX, height * scaleY};
}

}  // namespace core
