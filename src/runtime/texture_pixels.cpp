#include "runtime/texture_pixels.h"

#include <algorithm>
#include <cstring>

#include "runtime/pixels.h"

namespace runtime {

static int roundedUpTo(int step, int size) { return (size + step - 1) / step * step; }

TexturePixels::TexturePixels(const Picture& picture, Format format) {
  const int step = 1 << format.numHalvings;  // a multiple of this can be halved so often
  width_ = roundedUpTo(step, picture.width() + 2 * format.border);
  height_ = roundedUpTo(step, picture.height() + 2 * format.border);
  pixels_ = std::make_unique_for_overwrite<std::uint32_t[]>(std::size_t(width_) * height_);

  const Picture::Pixel* const pixels = picture.pixels();
  for (int row = 0; row < height_; ++row) {
    const int y = std::clamp(row - format.border, 0, picture.height() - 1);  // the border repeats the edges
    const Picture::Pixel* const from = pixels + static_cast<std::size_t>(y) * picture.width();
    writeRow(from, picture.width(), format, pixels_.get() + static_cast<std::size_t>(row) * width_);
  }
}

static bool isOpaqueLine(const Picture::Pixel* line, int width) {
  Picture::Pixel commonBits = 0xFFFFFFFF;  // those that are set in all pixels
  for (int x = 0; x < width; ++x) commonBits &= line[x];
  const Picture::Pixel commonAlpha = commonBits >> 24;
  return commonAlpha == 255;  // only if each alpha is 255
}

// Copies a row of pixels, and multiplies their colours by alpha.
static void premultiply(const Picture::Pixel* from, int width, std::uint32_t* to) {
  int x = 0;
  for (; x + 4 <= width; x += 4) {  // four pixels at a time
    const Pixels pixels = premultiplied(fourPixelsAt(from + x));
    std::memcpy(to + x, &pixels, sizeof pixels);
  }
  for (; x < width; ++x) to[x] = premultiplied(from[x]);  // and then the rest
}

// Writes a row of the picture, with the border on its left and right.
void TexturePixels::writeRow(const Picture::Pixel* from, int width, Format format, std::uint32_t* row) {
  std::uint32_t* const start = row + format.border;
  std::uint32_t* const end = start + width;
  if (isOpaqueLine(from, width)) {
    std::copy_n(from, width, start);
  } else {
    premultiply(from, width, start);
    isOpaque_ = false;
  }
  if (!format.isBlueFirst) std::transform(start, end, start, swapRedAndBlue);

  const std::uint32_t firstPixel = *start;
  const std::uint32_t lastPixel = *(end - 1);
  std::fill(row, start, firstPixel);
  std::fill(end, row + width_, lastPixel);
}

// The average of each channel, computed for two channels at a time.
static std::uint32_t average(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  constexpr std::uint32_t twoChannels = 0x00FF00FF;
  constexpr std::uint32_t rounding = 0x00020002;  // half of 4, for each channel
  const auto averageAt = [&](int shift) {
    const std::uint32_t sum = ((a >> shift) & twoChannels) + ((b >> shift) & twoChannels) +
                              ((c >> shift) & twoChannels) + ((d >> shift) & twoChannels);
    return (((sum + rounding) >> 2) & twoChannels) << shift;  // divided by 4
  };
  return averageAt(0) | averageAt(8);
}

// Many times faster than drivers do it. Each pixel is written to a place that has already been read.
void TexturePixels::halve() {
  std::uint32_t* target = pixels_.get();
  for (int y = 0; y < height_; y += 2) {
    const std::uint32_t* const line = pixels_.get() + static_cast<std::size_t>(y) * width_;
    const std::uint32_t* const nextLine = line + width_;
    for (int x = 0; x < width_; x += 2) {
      *target = average(line[x], line[x + 1], nextLine[x], nextLine[x + 1]);
      ++target;
    }
  }
  width_ /= 2;
  height_ /= 2;
}

}  // namespace runtime
