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
    : pictureSize_(pictureSize) {
  const std::string bytes = runtime::inflate(runtime::fromBase91(table));
  runtime::ByteReader reader(bytes);
  const int count = reader.read<std::int16_t>();
  if (count < 0) throw std::runtime_error("a frame layout with " + std::to_string(count) + " frames");
  duration_ = reader.read<float>();

  // Converts the first frame's visible part to whole pixels.
  const runtime::Rectangle visible = readRectangle(reader);
  const double left = rounded(visible.x * pictureSize.x), right = rounded(visible.right() * pictureSize.x);
  const double top = rounded(visible.y * pictureSize.y), bottom = rounded(visible.bottom() * pictureSize.y);
  firstVisible_ = {left, top, right - left, bottom - top};

  const runtime::Point fullSize = readPoint(reader);
  fullSize_ = {rounded(fullSize.x * pictureSize.x), rounded(fullSize.y * pictureSize.y)};
  const bool hasSize = fullSize_.x > 0 && fullSize_.y > 0;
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
  const auto& [partOfPicture, offset] = frames_.at(frame);
  // `offset` is from the first frame's visible part, as fractions of the latter's size.
  const runtime::Point pixelOffset{offset.x * firstVisible_.width, offset.y * firstVisible_.height};
  const double left = firstVisible_.x + pixelOffset.x, top = firstVisible_.y + pixelOffset.y;
  // Computed as if the picture were one pixel smaller, so that the next frame's edge isn't drawn.
  const double width = (pictureSize_.x - 1) * partOfPicture.width,
               height = (pictureSize_.y - 1) * partOfPicture.height;

  // Frames are never mirrored: a negative size of the box has the same effect as a positive one.
  const double scaleX = std::abs(box.width) / fullSize_.x, scaleY = std::abs(box.height) / fullSize_.y;
  return {box.x + left * scaleX, box.y + top * scaleY, width * scaleX, height * scaleY};
}

}  // namespace core
