#include "core/frame_layout.h"

#include <cmath>
#include <cstdint>
#include <stdexcept>

#include "runtime/bytes.h"

namespace core {

static double rounded(double value) { return std::floor(value + 0.5); }

FrameLayout::FrameLayout(std::string_view table, runtime::Point pictureSize, bool named)
    : picture_(pictureSize) {
  const std::string bytes = runtime::inflate(runtime::fromBase91(table));
  runtime::ByteReader reader(bytes);
  const auto readRectangle = [&reader] {
    const double left = reader.read<float>(), top = reader.read<float>();
    const double right = reader.read<float>(), bottom = reader.read<float>();
    return runtime::Rectangle{left, top, right - left, bottom - top};
  };
  const auto readPoint = [&reader] {
    const double x = reader.read<float>();
    return runtime::Point{x, reader.read<float>()};
  };

  const int count = reader.read<std::int16_t>();
  if (count < 0) throw std::runtime_error("a frame layout with " + std::to_string(count) + " frames");
  duration_ = reader.read<float>();
  const runtime::Rectangle first = readRectangle();
  first_.x = rounded(first.x * picture_.x);
  first_.y = rounded(first.y * picture_.y);
  first_.width = rounded(first.right() * picture_.x) - first_.x;
  first_.height = rounded(first.bottom() * picture_.y) - first_.y;
  const runtime::Point full = readPoint();
  full_ = {rounded(full.x * picture_.x), rounded(full.y * picture_.y)};
  if (count > 0 && !(full_.x > 0 && full_.y > 0)) throw std::runtime_error("a frame layout of no size");
  for (int i = 0; i < count; ++i) {
    const runtime::Rectangle texture = readRectangle();
    frames_.push_back({texture, readPoint()});
  }
  for (int i = 0; named && i < count; ++i) {
    const int length = reader.read<std::int8_t>();
    if (length < 0) throw std::runtime_error("a frame layout with a broken name");
    names_.insert_or_assign(std::string(reader.take(length)), i);
  }
}

int FrameLayout::element(const std::string& name) const {
  const auto known = names_.find(name);
  return known == names_.end() ? 0 : known->second;
}

runtime::Rectangle FrameLayout::place(int frame, const runtime::Rectangle& box) const {
  const auto& [texture, offset] = frames_.at(frame);
  const double scaleX = std::abs(box.width) / full_.x, scaleY = std::abs(box.height) / full_.y;
  return {box.x + (first_.x + offset.x * first_.width) * scaleX,
          box.y + (first_.y + offset.y * first_.height) * scaleY,
          // Computed as if the picture were one pixel smaller, so that the next frame's edge isn't drawn.
          (picture_.x - 1) * texture.width * scaleX, (picture_.y - 1) * texture.height * scaleY};
}

}  // namespace core
