#include "core/colors.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"

namespace core {

// Weights of the channels in the perceived brightness (luminance)
static constexpr double LUMA_R = 0.212671, LUMA_G = 0.71516, LUMA_B = 0.072169;

std::uint32_t HexColor::ToARGB8888(runtime::Rgb color, double alpha) {
  // Despite the name, the result is 0xAABBGGRR: in memory, vertex colours are red, green, blue and alpha.
  const std::uint32_t red = color >> 16 & 255, green = color >> 8 & 255, blue = color & 255;
  return red | green << 8 | blue << 16 | static_cast<std::uint32_t>(alpha * 255) << 24;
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
  if (!b32) return color;
  const std::uint32_t alpha = randAlpha ? rng.Inclusive(255) : 255;
  return alpha << 24 | color;
}

// Multiplies the matrices, so that the adjustment applies to the result of all earlier ones.
ColorMatrix& ColorMatrix::concat(const Values& adjustment) {
  constexpr std::size_t channels = 4, columns = 5, offsetColumn = 4;
  const Values earlier = values_;
  for (std::size_t row = 0; row < channels; ++row) {
    const double* const factors = &adjustment[row * columns];
    for (std::size_t column = 0; column < columns; ++column) {
      double sum = column == offsetColumn ? factors[offsetColumn] : 0;
      for (std::size_t channel = 0; channel < channels; ++channel) {
        sum += factors[channel] * earlier[channel * columns + column];
      }
      values_[row * columns + column] = sum;
    }
  }
  return *this;
}

// How much of the old red, green and blue a new channel contains
using Shares = std::array<double, 3>;

static ColorMatrix::Values matrixOf(const Shares& red, const Shares& green, const Shares& blue) {
  return {red[0],   red[1],   red[2],   0, 0,  //
          green[0], green[1], green[2], 0, 0,  //
          blue[0],  blue[1],  blue[2],  0, 0,  //
          0,        0,        0,        1, 0};
}

ColorMatrix& ColorMatrix::adjustSaturation(double s) {
  const double r = (1 - s) * LUMA_R, g = (1 - s) * LUMA_G, b = (1 - s) * LUMA_B;
  return concat(matrixOf({r + s, g, b}, {r, g + s, b}, {r, g, b + s}));
}

ColorMatrix& ColorMatrix::adjustContrast(double r, double g, double b) {
  // Moves the channels away from this value, or towards it if the contrast is reduced.
  constexpr double middle = 128;
  return concat({1 + r, 0,     0,     0, -middle * r,  //
                 0,     1 + g, 0,     0, -middle * g,  //
                 0,     0,     1 + b, 0, -middle * b,  //
                 0,     0,     0,     1, 0});
}

ColorMatrix& ColorMatrix::adjustBrightness(double r, double g, double b) {
  return concat({1, 0, 0, 0, r,  //
                 0, 1, 0, 0, g,  //
                 0, 0, 1, 0, b,  //
                 0, 0, 0, 1, 0});
}

// Rotates colours about the axis of greys, as `hueRotate` does in SVG filters. With 0.143, 0.14 and 0.283,
// the new green makes up for the luminance that red and blue gain or lose.
ColorMatrix& ColorMatrix::adjustHue(double degrees) {
  const double cos = std::cos(radians(degrees)), sin = std::sin(radians(degrees));
  const double R = LUMA_R, G = LUMA_G, B = LUMA_B;
  return concat(
      matrixOf({R + cos * (1 - R) - sin * R, G - cos * G - sin * G, B - cos * B + sin * (1 - B)},
               {R - cos * R + sin * 0.143, G + cos * (1 - G) + sin * 0.14, B - cos * B - sin * 0.283},
               {R - cos * R - sin * (1 - R), G - cos * G + sin * G, B + cos * (1 - B) + sin * B}));
}

ColorMatrix& ColorMatrix::colorize(runtime::Rgb color, double amount) {
  const double kept = 1 - amount;  // the share of the original colour
  const double r = (color >> 16 & 255) / 255. * amount, g = (color >> 8 & 255) / 255. * amount,
               b = (color & 255) / 255. * amount;
  return concat(matrixOf({kept + r * LUMA_R, r * LUMA_G, r * LUMA_B},
                         {g * LUMA_R, kept + g * LUMA_G, g * LUMA_B},
                         {b * LUMA_R, b * LUMA_G, kept + b * LUMA_B}));
}

ColorMatrix& ColorMatrix::invert() {
  return concat({-1, 0,  0,  0, 255,  //
                 0,  -1, 0,  0, 255,  //
                 0,  0,  -1, 0, 255,  //
                 0,  0,  0,  1, 0});
}

}  // namespace core
