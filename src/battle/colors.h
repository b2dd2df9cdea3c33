// Colours as numbers such as 0xFF8000: two hexadecimal digits each for red, green and blue
#pragma once

#include "runtime/color.h"

namespace battle {

// Pure colours for anything that must stand out
inline constexpr runtime::Rgb white = 0xFFFFFF, red = 0xFF0000, green = 0x00FF00, yellow = 0xFFFF00;

// Combines the parts of a colour, each from 0 to 255. Fractions are truncated.
constexpr runtime::Rgb RGB2HEX(double redPart, double greenPart, double bluePart) {
  return static_cast<runtime::Rgb>(redPart) << 16 | static_cast<runtime::Rgb>(greenPart) << 8 |
         static_cast<runtime::Rgb>(bluePart);
}

}  // namespace battle
