#include "runtime/picture.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <utility>

#include "runtime/file.h"
#include "runtime/jpeg_format.h"
#include "runtime/log.h"
#include "runtime/png_format.h"
#include "runtime/scaling.h"

namespace runtime {

namespace {

// In pixels. Without this limit, a small file that claims a huge size could use up the memory.
constexpr std::uint64_t largestArea = 4096 * 4096;
constexpr Picture::Pixel placeholderColor = 0xFFFF00FF;

// Throws std::runtime_error with the name if the file is broken or its picture too large.
Picture::Size sizeOf(const std::string& bytes, const std::string& name) {
  const std::optional<Picture::Size> size = isJpeg(bytes) ? sizeOfJpeg(bytes) : sizeOfPng(bytes);
  if (!size) throw std::runtime_error("broken picture " + name);
  const std::uint64_t area = std::uint64_t(size->width) * size->height;
  if (area > largestArea) throw std::runtime_error("picture too large: " + name);
  return *size;
}

// Decodes a file into the picture. If it is broken, fills the picture with the placeholder colour.
void unpack(const std::string& bytes, Picture& picture) {
  const bool isDecoded = isJpeg(bytes) ? decodeJpeg(bytes, picture) : decodePng(bytes, picture);
  if (!isDecoded) picture.fill(placeholderColor);
}

// Decodes a file that was loaded earlier. If it has been deleted, damaged or replaced by a picture of another
// size since then, the picture is filled with the placeholder colour.
void unpackFile(const std::filesystem::path& file, Picture& picture) {
  try {
    const std::string bytes = readFile(file);
    const bool hasSameSize = sizeOf(bytes, file) == picture.size();
    if (hasSameSize) return unpack(bytes, picture);
  } catch (const std::runtime_error&) {  // handled like another size
  }
  picture.fill(placeholderColor);
}

// Blends two pixels.
Picture::Pixel over(Picture::Pixel above, Picture::Pixel below) {
  const unsigned aboveAlpha = above >> 24;
  const unsigned belowAlpha = below >> 24;
  // The shares of both colours in the result. Their sum is 255 times the resulting alpha.
  const unsigned aboveWeight = aboveAlpha * 255;
  const unsigned belowWeight = belowAlpha * (255 - aboveAlpha);
  const unsigned weight = aboveWeight + belowWeight;
  if (weight == 0) return 0;

  const unsigned alpha = (weight + 127) / 255;  // rounded
  Picture::Pixel result = alpha << 24;
  for (int shift = 0; shift < 24; shift += 8) {  // blue, green, red
    const unsigned aboveChannel = (above >> shift) & 255;
    const unsigned belowChannel = (below >> shift) & 255;
    const unsigned sum = aboveChannel * aboveWeight + belowChannel * belowWeight;
    const unsigned average = (sum + weight / 2) / weight;  // rounded
    result |= average << shift;
  }
  return result;
}

}  // namespace

Picture::Picture(int width, int height, Pixel fill) : width_(width), height_(height) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
  pixels_.assign(static_cast<std::size_t>(width) * height, fill);
}

Picture::Picture(int width, int height, Paint paint, bool repaintsAfterFreeing)
    : width_(width), height_(height), paint_(std::move(paint)), repaintsAfterFreeing_(repaintsAfterFreeing) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
}

// Most pictures of a battle are never shown, and the others are only needed until they are copied to the
// graphics memory. So the file is read again when its pixels are needed, and takes no memory until then.
PicturePtr Picture::load(const std::filesystem::path& file) {
  const Size size = sizeOf(readFile(file), file);
  const auto paint = [file](Picture& picture) { unpackFile(file, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, /*repaintsAfterFreeing=*/true);
}

PicturePtr Picture::decode(std::string bytes, const std::string& name) {
  const Size size = sizeOf(bytes, name);
  const auto paint = [bytes = std::move(bytes)](Picture& picture) { unpack(bytes, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, /*repaintsAfterFreeing=*/true);
}

void Picture::save(const std::filesystem::path& png) const { writeFile(png, encodePng(*this, png)); }

std::string Picture::encodeJpeg(int quality) const { return runtime::encodeJpeg(*this, quality); }

Picture::Pixel Picture::pixel(int x, int y) const {
  const bool isOutside = x < 0 || y < 0 || x >= width_ || y >= height_;
  if (isOutside) return 0;
  return row(y)[x];
}

// Paints the pixels if that hasn't been done yet. If it fails, for example because memory is short, the next
// call tries again.
const Picture::Pixel* Picture::pixels() const {
  const bool mustPaint = paint_ && pixels_.empty();
  if (mustPaint) {
    Picture painted(width_, height_);
    paint_(painted);
    pixels_ = std::move(painted.pixels_);
    if (!repaintsAfterFreeing_) paint_ = nullptr;
  }
  return pixels_.data();
}

Picture::Pixel* Picture::pixels() {
  std::as_const(*this).pixels();  // paints them if that hasn't been done yet
  paint_ = nullptr;               // painting them again would lose the caller's changes
  return pixels_.data();
}

void Picture::freePixels() const {
  const bool canBePaintedAgain = paint_ != nullptr;
  if (canBePaintedAgain) std::vector<Pixel>().swap(pixels_);  // `clear` wouldn't free the memory
}

void Picture::fill(Pixel color) { fill(0, 0, width_, height_, color); }

void Picture::fill(int x, int y, int width, int height, Pixel color) {
  const Part part = partInside(x, y, width, height);
  for (int i = part.top; i < part.bottom; ++i) std::fill_n(row(i) + part.left, part.width, color);
}

void Picture::copy(const Picture& source, int x, int y) {
  const Part part = partInside(x, y, source.width_, source.height_);
  for (int i = part.top; i < part.bottom; ++i) {
    const Pixel* const from = source.row(i - y) + (part.left - x);
    std::copy_n(from, part.width, row(i) + part.left);
  }
}

void Picture::draw(const Picture& source, int x, int y) {
  const Part part = partInside(x, y, source.width_, source.height_);
  for (int i = part.top; i < part.bottom; ++i) {
    const Pixel* const from = source.row(i - y) + (part.left - x);
    Pixel* const to = row(i) + part.left;
    for (int column = 0; column < part.width; ++column) to[column] = over(from[column], to[column]);
  }
}

// Clips a box at the picture's edges. The result is empty if the box is outside of the picture.
Picture::Part Picture::partInside(int x, int y, int width, int height) const {
  const int left = std::max(0, x);
  const int right = std::min(width_, x + width);
  const int top = std::max(0, y);
  const int bottom = std::min(height_, y + height);
  if (left >= right) return {};
  return {.left = left, .width = right - left, .top = top, .bottom = bottom};
}

PicturePtr Picture::scaled(int width, int height) const {
  auto result = std::make_shared<Picture>(width, height);
  const bool isEmpty = width_ == 0 || height_ == 0;
  if (!isEmpty) scale(*this, *result);
  return result;
}

PicturePtr Picture::mirrored() const {
  auto result = std::make_shared<Picture>(width_, height_);
  for (int y = 0; y < height_; ++y) {
    const Pixel* const from = row(y);
    std::reverse_copy(from, from + width_, result->row(y));
  }
  return result;
}

}  // namespace runtime
