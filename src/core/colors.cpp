#include "core/colors.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"

namespace core {

// Weights of the channels in the perceived brightness (luminance)
static constexpr double LUMA_R = 0.212671, LUMA_G = 0.71516, LUMA_B = 0.072169;

std::uint32_t HexColor::ToARGB8888(runtime::Rgb color, double alpha) {
  return (color >> 16 & 255) | (color & 0xFF00) | (color & 255) << 16 |
         static_cast<std::uint32_t>(alpha * 255) << 24;
}

std::uint32_t HexColor::Pack(double r, double g, double b, double a) {
  std::uint32_t color = 0;
  for (const double channel : {a, r, g, b}) color = color << 8 | static_cast<std::uint32_t>(channel * 255);
  return color;
}

std::uint32_t HexColor::RandomColor(runtime::PRNG& rng, std::uint32_t minLum, std::uint32_t maxLum, bool b32,
                                    bool randAlpha) {
  const auto darkest = static_cast<std::int32_t>(std::min(minLum, 255u));
  const auto brightest = static_cast<std::int32_t>(std::min(maxLum, 255u));
  std::uint32_t color = 0;
  for (int channel = 0; channel < 3; ++channel) {
    color = color << 8 | static_cast<std::uint32_t>(rng.InclusiveRange(darkest, brightest));
  }
  if (b32) color |= (randAlpha ? rng.Inclusive(255) : 255) << 24;
  return color;
}

ColorMatrix& ColorMatrix::concat(const Values& next) {
  const Values before = values_;
  for (std::size_t row = 0; row < 20; row += 5) {
    for (std::size_t column = 0; column < 5; ++column) {
      double sum = column == 4 ? next[row + 4] : 0;
      for (std::size_t k = 0; k < 4; ++k) sum += next[row + k] * before[k * 5 + column];
      values_[row + column] = sum;
    }
  }
  return *this;
}

ColorMatrix& ColorMatrix::adjustSaturation(double s) {
  const double r = (1 - s) * LUMA_R, g = (1 - s) * LUMA_G, b = (1 - s) * LUMA_B;
  return concat({r + s, g, b, 0, 0, r, g + s, b, 0, 0, r, g, b + s, 0, 0, 0, 0, 0, 1, 0});
}

ColorMatrix& ColorMatrix::adjustContrast(double r, double g, double b) {
  return concat(
      {1 + r, 0, 0, 0, -128 * r, 0, 1 + g, 0, 0, -128 * g, 0, 0, 1 + b, 0, -128 * b, 0, 0, 0, 1, 0});
}

ColorMatrix& ColorMatrix::adjustBrightness(double r, double g, double b) {
  return concat({1, 0, 0, 0, r, 0, 1, 0, 0, g, 0, 0, 1, 0, b, 0, 0, 0, 1, 0});
}

ColorMatrix& ColorMatrix::adjustHue(double degrees) {
  const double c = std::cos(radians(degrees)), s = std::sin(radians(degrees));
  const double R = LUMA_R, G = LUMA_G, B = LUMA_B;
  return concat({R + c * (1 - R) - s * R,
                 G - c * G - s * G,
                 B - c * B + s * (1 - B),
                 0,
                 0,
                 R - c * R + s * 0.143,
                 G + c * (1 - G) + s * 0.14,
                 B - c * B - s * 0.283,
                 0,
                 0,
                 R - c * R - s * (1 - R),
                 G - c * G + s * G,
                 B + c * (1 - B) + s * B,
                 0,
                 0,
                 0,
                 0,
                 0,
                 1,
                 0});
}

ColorMatrix& ColorMatrix::colorize(runtime::Rgb color, double amount) {
  const double k = 1 - amount;
  const double r = (color >> 16 & 255) / 255. * amount, g = (color >> 8 & 255) / 255. * amount,
               b = (color & 255) / 255. * amount;
  return concat({k + r * LUMA_R,
                 r * LUMA_G,
                 r * LUMA_B,
                 0,
                 0,
                 g * LUMA_R,
                 k + g * LUMA_G,
                 g * LUMA_B,
                 0,
                 0,
                 b * LUMA_R,
                 b * LUMA_G,
                 k + b * LUMA_B,
                 0,
                 0,
                 0,
                 0,
                 0,
                 1,
                 0});
}

ColorMatrix& ColorMatrix::invert() {
  return concat({-1, 0, 0, 0, 255, 0, -1, 0, 0, 255, 0, 0, -1, 0, 255, 0, 0, 0, 1, 0});
}

}  // namespace core
