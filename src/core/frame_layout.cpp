#include "core/frame_layout.h"

#include <cmath>
#include <cstdint>
#include <stdexcept>

#include "runtime/bytes.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"

namespace core {

static double rounded(double value) { return std::floor(value + 0.5); }

static runtime::Point readPoint(runtime::ByteReader& reader) {
  const double x = reader.read<float>();
  const double y = reader.read<float>();
  return {x, y};
}

// A rectangle is stored as two of its corners.
static runtime::Rectangle readRectangle(runtime::ByteReader& reader) {
  const runtime::Point topLeft = readPoint(reader);
  const runtime::Point bottomRight = readPoint(reader);
  const runtime::Point size = bottomRight - topLeft;
  return {topLeft.x, topLeft.y, size.x, size.y};
}

// Converts a part of a picture, given as fractions of the picture's size, to whole pixels.
static runtime::Rectangle toPixels(const runtime::Rectangle& part, runtime::Point pictureSize) {
  const double left = rounded(part.x * pictureSize.x);
  const double top = rounded(part.y * pictureSize.y);
  const double right = rounded(part.right() * pictureSize.x);
  const double bottom = rounded(part.bottom() * pictureSize.y);
  return {left, top, right - left, bottom - top};
}

// Reads the name of each frame. Returns the frames' indexes by these names.
static std::map<std::string, int> readFrameNames(runtime::ByteReader& reader, int numFrames) {
  std::map<std::string, int> indexes;
  for (int i = 0; i < numFrames; ++i) {
    const int length = reader.read<std::int8_t>();
    if (length < 0) throw std::runtime_error("a frame layout with a broken name");
    const std::string name(reader.take(length));
    indexes[name] = i;  // if several frames have the same name, the last one counts
  }
  return indexes;
}

// The table contains the number of frames, their duration, the first frame's visible part, the full size, and
// then each frame's part of the picture and its offset. Offsets are fractions of the size of the first
// frame's visible part, and all else is in fractions of the picture's size.
FrameLayout::FrameLayout(std::string_view table, runtime::Point pictureSize, bool named) {
  const std::string bytes = runtime::inflate(runtime::fromBase91(table));
  runtime::ByteReader reader(bytes);
  const int count = reader.read<std::int16_t>();
  if (count < 0) throw std::runtime_error("a frame layout with " + std::to_string(count) + " frames");
  duration_ = reader.read<float>();
  const runtime::Rectangle firstVisiblePart = toPixels(readRectangle(reader), pictureSize);

  const runtime::Point fullSize = readPoint(reader);
  fullSize_ = {rounded(fullSize.x * pictureSize.x), rounded(fullSize.y * pictureSize.y)};
  const bool hasSize = fullSize_.x > 0 && fullSize_.y > 0;
  if (count > 0 && !hasSize) throw std::runtime_error("a frame layout of no size");

  for (int i = 0; i < count; ++i) {
    const runtime::Rectangle texture = readRectangle(reader);
    const runtime::Point offset = readPoint(reader);
    runtime::Rectangle visiblePart;
    visiblePart.x = firstVisiblePart.x + offset.x * firstVisiblePart.width;
    visiblePart.y = firstVisiblePart.y + offset.y * firstVisiblePart.height;
    // Computed as if the picture were one pixel smaller, so that the next frame's edge isn't drawn.
    visiblePart.width = (pictureSize.x - 1) * texture.width;
    visiblePart.height = (pictureSize.y - 1) * texture.height;
    frames_.push_back({texture, offset, visiblePart});
  }
  if (named) frameIndexes_ = readFrameNames(reader, count);
}

int FrameLayout::element(const std::string& name) const {
  const auto found = frameIndexes_.find(name);
  if (found == frameIndexes_.end()) return 0;
  return found->second;
}

runtime::Rectangle FrameLayout::place(int frame, const runtime::Rectangle& box) const {
  const runtime::Rectangle& part = frames_.at(frame).visiblePart;
  // Scales the whole frame to the box. A negative size of the box doesn't mirror it.
  const double scaleX = std::abs(box.width) / fullSize_.x;
  const double scaleY = std::abs(box.height) / fullSize_.y;
  return {box.x + part.x * scaleX, box.y + part.y * scaleY, part.width * scaleX, part.height * scaleY};
}

}  // namespace core
