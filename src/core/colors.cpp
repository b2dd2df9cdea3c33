#include "core/colors.h"

#include <algorithm>

namespace core {

// Converts a channel from 0..1 to 0..255.
static std::uint32_t toByte(double channel) { return static_cast<std::uint32_t>(channel * 255); }

std::uint32_t HexColor::ToARGB8888(runtime::Rgb color, double alpha) {
  const std::uint32_t red = color >> 16 & 255;
  const std::uint32_t green = color >> 8 & 255;
  const std::uint32_t blue = color & 255;
  // Despite the function's name, the result is 0xAABBGGRR. Its lowest byte, red, comes first in memory.
  return toByte(alpha) << 24 | blue << 16 | green << 8 | red;
}

std::uint32_t HexColor::Pack(double r, double g, double b, double a) {
  return toByte(a) << 24 | toByte(r) << 16 | toByte(g) << 8 | toByte(b);
}

std::uint32_t HexColor::RandomColor(runtime::PRNG& rng, std::uint32_t minLum, std::uint32_t maxLum, bool b32,
                                    bool randAlpha) {
  const auto darkest = static_cast<std::int32_t>(std::min(minLum, 255u));
  const auto brightest = static_cast<std::int32_t>(std::min(maxLum, 255u));
  const auto red = static_cast<std::uint32_t>(rng.InclusiveRange(darkest, brightest));
  const auto green = static_cast<std::uint32_t>(rng.InclusiveRange(darkest, brightest));
  const auto blue = static_cast<std::uint32_t>(rng.InclusiveRange(darkest, brightest));
  const std::uint32_t rgb = red << 16 | green << 8 | blue;
  if (!b32) return rgb;

  const std::uint32_t alpha = randAlpha ? rng.Inclusive(255) : 255;
  return alpha << 24 | rgb;
}

}  // namespace core
