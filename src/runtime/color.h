// Colours: 24-bit RGB numbers in tables and calls, floating-point multipliers for drawing.
#pragma once

#include <cstdint>

namespace runtime {

using Rgb = std::uint32_t;  // 0xRRGGBB

struct Color {
  float red = 1, green = 1, blue = 1;

  constexpr Color() = default;
  constexpr Color(float red, float green, float blue) : red(red), green(green), blue(blue) {}
  constexpr explicit Color(Rgb rgb)
      : red(((rgb >> 16) & 255) / 255.f), green(((rgb >> 8) & 255) / 255.f), blue((rgb & 255) / 255.f) {}

  bool operator==(const Color&) const = default;
  constexpr Color operator*(Color other) const {
    return {red * other.red, green * other.green, blue * other.blue};
  }
};

// Mixes each channel. The result is `from` for share 0 and `to` for share 1.
Rgb mix(Rgb from, Rgb to, double share);

}  // namespace runtime
