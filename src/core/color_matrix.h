// Changes the colours of a picture: their saturation, contrast, brightness or hue.
#pragma once

#include <array>

#include "runtime/color.h"

namespace core {

// Adjustments apply in the order in which they are chained.
class ColorMatrix {
 public:
  ColorMatrix& adjustSaturation(double s);  // 0 makes colours grey, 1 leaves them unchanged
  ColorMatrix& adjustContrast(double value) { return adjustContrast(value, value, value); }
  ColorMatrix& adjustContrast(double r, double g, double b);  // 0 leaves the contrast unchanged
  ColorMatrix& adjustBrightness(double value) { return adjustBrightness(value, value, value); }
  ColorMatrix& adjustBrightness(double r, double g, double b);  // added to each channel (0 to 255)
  ColorMatrix& adjustHue(double degrees);
  ColorMatrix& colorize(runtime::Rgb color, double amount = 1);  // 0 leaves colours unchanged
  ColorMatrix& invert();

  // Rows for red, green, blue and alpha, each with factors for the four channels and an offset (0 to 255)
  using Values = std::array<double, 20>;
  ColorMatrix& concat(const Values& adjustment);
  const Values& values() const { return values_; }

 private:
  Values values_{1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0};
};

}  // namespace core
