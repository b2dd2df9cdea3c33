#include "runtime/scaling.h"

#include <algorithm>
#include <cmath>

namespace runtime {

namespace {

// The source pixels that make up one pixel of a scaled picture along one axis, and their shares.
struct Mix {
  int firstSource;
  std::vector<float> shares;
};

// Mixes the old pixels within `reach` of `center`. The nearer a pixel is, the larger its share.
Mix mixAround(double center, double reach, int oldSize) {
  const int first = std::max(0, static_cast<int>(std::ceil(center - reach)));
  const int last = std::min(oldSize - 1, static_cast<int>(std::floor(center + reach)));
  Mix mix{.firstSource = first, .shares = {}};
  float sum = 0;
  for (int pixel = first; pixel <= last; ++pixel) {
    const double distance = std::abs(pixel - center);
    const double share = std::max(0.0, 1 - distance / reach);
    mix.shares.push_back(static_cast<float>(share));
    sum += mix.shares.back();
  }
  for (float& share : mix.shares) share /= sum;  // so that they add up to 1
  return mix;
}

// For scaling a picture's width or height: returns how each new pixel is mixed from old ones.
std::vector<Mix> mixesFor(int oldSize, int newSize) {
  const double oldPixelsPerNewOne = static_cast<double>(oldSize) / newSize;
  // Enlarged pictures need at least 1, so that each new pixel reaches the nearest old ones.
  const double reach = std::max(1.0, oldPixelsPerNewOne);
  std::vector<Mix> mixes;
  mixes.reserve(newSize);
  for (int i = 0; i < newSize; ++i) {
    // The new pixel's centre, measured so that the old pixels' centres are at 0, 1, 2 and so on
    const double center = (i + 0.5) * oldPixelsPerNewOne - 0.5;
    mixes.push_back(mixAround(center, reach, oldSize));
  }
  return mixes;
}

// A sum of colours, weighted by alpha, so that transparent pixels don't tint their neighbours.
struct ColorSum {
  float alpha = 0, red = 0, green = 0, blue = 0;

  // Adds this share of another sum.
  void add(const ColorSum& other, float share) {
    alpha += other.alpha * share;
    red += other.red * share;
    green += other.green * share;
    blue += other.blue * share;
  }
  // Adds this share of a pixel. The more opaque the pixel is, the more its colour counts.
  void add(Picture::Pixel pixel, float share) {
    const auto channel = [pixel](int shift) { return static_cast<float>((pixel >> shift) & 255); };
    const float weight = channel(24) * share;  // alpha times share
    alpha += weight;
    red += channel(16) * weight;
    green += channel(8) * weight;
    blue += channel(0) * weight;
  }
  // Returns the average colour. The colours were multiplied by alpha when they were added.
  Picture::Pixel toPixel() const {
    const auto roundedAlpha = static_cast<Picture::Pixel>(alpha + 0.5f);
    if (roundedAlpha == 0) return 0;
    const auto channel = [this](float sum) {
      const float average = sum / alpha;
      return static_cast<Picture::Pixel>(average + 0.5f);  // rounded
    };
    return roundedAlpha << 24 | channel(red) << 16 | channel(green) << 8 | channel(blue);
  }
};

// Scales only the width. The result has as many rows as the picture, one after the other.
std::vector<ColorSum> scaledToWidth(const Picture& picture, int width) {
  const std::vector<Mix> columns = mixesFor(picture.width(), width);
  std::vector<ColorSum> result(static_cast<std::size_t>(width) * picture.height());
  const Picture::Pixel* line = picture.pixels();
  ColorSum* sum = result.data();
  for (int y = 0; y < picture.height(); ++y) {
    for (const Mix& column : columns) {
      for (std::size_t i = 0; i < column.shares.size(); ++i) {
        sum->add(line[column.firstSource + i], column.shares[i]);
      }
      ++sum;
    }
    line += picture.width();
  }
  return result;
}

}  // namespace

// Scales the width first, and then the height.
void scale(const Picture& source, Picture& target) {
  const int width = target.width();
  const std::vector<ColorSum> oldRows = scaledToWidth(source, width);  // have the new width already
  // How each new row is mixed from the old ones
  const std::vector<Mix> newRows = mixesFor(source.height(), target.height());
  Picture::Pixel* pixel = target.pixels();
  for (const Mix& newRow : newRows) {
    for (int x = 0; x < width; ++x) {
      ColorSum sum;
      for (std::size_t i = 0; i < newRow.shares.size(); ++i) {
        sum.add(oldRows[(newRow.firstSource + i) * width + x], newRow.shares[i]);
      }
      *pixel = sum.toPixel();
      ++pixel;
    }
  }
}

}  // namespace runtime
