#include "core/color_matrix.h"

#include <cmath>

#include "core/numbers.h"

namespace core {

// Weights of the channels in the perceived brightness (luminance)
static constexpr double LUMA_R = 0.212671, LUMA_G = 0.71516, LUMA_B = 0.072169;

// Multiplies the matrices, so that the adjustment applies to the result of all earlier ones.
ColorMatrix& ColorMatrix::concat(const Values& adjustment) {
  constexpr std::size_t numRows = 4;     // one for each channel of the result
  constexpr std::size_t numColumns = 5;  // one for each channel of the original colour, and the offset
  constexpr std::size_t offsetColumn = 4;
  const Values earlier = values_;
  for (std::size_t row = 0; row < numRows; ++row) {
    const double* factors = &adjustment[row * numColumns];  // the adjustment's row
    for (std::size_t column = 0; column < numColumns; ++column) {
      double sum = 0;
      if (column == offsetColumn) sum = factors[offsetColumn];
      for (std::size_t channel = 0; channel < numRows; ++channel) {
        sum += factors[channel] * earlier[channel * numColumns + column];
      }
      values_[row * numColumns + column] = sum;
    }
  }
  return *this;
}

// How much of the old red, green and blue a new channel contains
using Shares = std::array<double, 3>;

// Returns a matrix that mixes the new red, green and blue from the old ones. It leaves alpha unchanged.
static ColorMatrix::Values matrixOf(const Shares& red, const Shares& green, const Shares& blue) {
  return {red[0],   red[1],   red[2],   0, 0,  //
          green[0], green[1], green[2], 0, 0,  //
          blue[0],  blue[1],  blue[2],  0, 0,  //
          0,        0,        0,        1, 0};
}

ColorMatrix& ColorMatrix::adjustSaturation(double s) {
  // Mixes the colour with a grey of the same brightness. `s` is the share of the colour.
  const double greyShare = 1 - s;
  const double r = greyShare * LUMA_R;
  const double g = greyShare * LUMA_G;
  const double b = greyShare * LUMA_B;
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

// Rotates colours about the axis of greys, as `hueRotate` does in SVG filters, which define these formulas.
// With 0.143, 0.14 and 0.283, the new green makes up for the luminance that red and blue gain or lose.
ColorMatrix& ColorMatrix::adjustHue(double degrees) {
  const double cos = std::cos(radians(degrees)), sin = std::sin(radians(degrees));
  const double R = LUMA_R, G = LUMA_G, B = LUMA_B;
  const Shares red{R + cos * (1 - R) - sin * R,  //
                   G - cos * G - sin * G,        //
                   B - cos * B + sin * (1 - B)};
  const Shares green{R - cos * R + sin * 0.143,       //
                     G + cos * (1 - G) + sin * 0.14,  //
                     B - cos * B - sin * 0.283};
  const Shares blue{R - cos * R - sin * (1 - R),  //
                    G - cos * G + sin * G,        //
                    B + cos * (1 - B) + sin * B};
  return concat(matrixOf(red, green, blue));
}

ColorMatrix& ColorMatrix::colorize(runtime::Rgb color, double amount) {
  const double kept = 1 - amount;  // the share of the original colour
  // The rest is the given colour, as bright as the original one: it is multiplied by the luminance.
  const double r = (color >> 16 & 255) / 255. * amount;
  const double g = (color >> 8 & 255) / 255. * amount;
  const double b = (color & 255) / 255. * amount;
  const Shares red{kept + r * LUMA_R, r * LUMA_G, r * LUMA_B};
  const Shares green{g * LUMA_R, kept + g * LUMA_G, g * LUMA_B};
  const Shares blue{b * LUMA_R, b * LUMA_G, kept + b * LUMA_B};
  return concat(matrixOf(red, green, blue));
}

// Returns 255 - x for each channel x except alpha.
ColorMatrix& ColorMatrix::invert() {
  return concat({-1, 0,  0,  0, 255,  //
                 0,  -1, 0,  0, 255,  //
                 0,  0,  -1, 0, 255,  //
                 0,  0,  0,  1, 0});
}

}  // namespace core
