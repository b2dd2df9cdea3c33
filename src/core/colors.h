// Colours by name, and colours packed into one number.
#pragma once

#include <cstdint>

#include "runtime/color.h"
#include "runtime/prng.h"

namespace core {

// See also runtime::mix, which blends two colours, and runtime::Color, which has separate channels.
struct HexColor {
  static constexpr runtime::Rgb WHITE = 0xFFFFFF, SILVER = 0xC0C0C0, GRAY = 0x808080, BLACK = 0x000000,
                                RED = 0xFF0000, MAROON = 0x800000, YELLOW = 0xFFFF00, OLIVE = 0x808000,
                                LIME = 0x00FF00, GREEN = 0x008000, AQUA = 0x00FFFF, TEAL = 0x008080,
                                BLUE = 0x0000FF, NAVY = 0x000080, FUCHSIA = 0xFF00FF, PURPLE = 0x800080;

  // Returns a colour for vertices. Its bytes in memory are red, green, blue and alpha.
  static std::uint32_t ToARGB8888(runtime::Rgb color, double alpha = 1);
  // Returns 0xAARRGGBB; channels are from 0 to 1.
  static std::uint32_t Pack(double r, double g, double b, double a);
  // Alpha of a packed colour, 0 to 1
  static double AlphaNormalized(std::uint32_t color) { return (color >> 24) / 255.; }
  // With `b32` the colour has an alpha channel, which is opaque unless `randAlpha` is set.
  static std::uint32_t RandomColor(runtime::PRNG& rng, std::uint32_t minLum = 0, std::uint32_t maxLum = 255,
                                   bool b32 = false, bool randAlpha = false);
};

}  // namespace core
