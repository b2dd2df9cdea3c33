// Processes four pixels at a time, whatever their byte order. This uses vector instructions that every
// processor has, but that compilers don't generate by themselves.
#pragma once

#include <cstdint>
#include <cstring>

namespace runtime {

using Pixels [[gnu::vector_size(16)]] = std::uint32_t;

inline Pixels fourPixelsAt(const void* place) {
  Pixels pixels;
  std::memcpy(&pixels, place, sizeof pixels);
  return pixels;
}

// Adds each byte separately.
inline Pixels sumOfBytes(Pixels some, Pixels others) {
  using Bytes [[gnu::vector_size(16)]] = std::uint8_t;
  return reinterpret_cast<Pixels>(reinterpret_cast<Bytes>(some) + reinterpret_cast<Bytes>(others));
}

// Multiplies the colours of four pixels by their alpha, as `premultiplied` in graphics.h does for one.
inline Pixels premultiplied(Pixels pixels) {
  using Channels [[gnu::vector_size(16)]] = std::uint16_t;
  const Pixels alphas = pixels >> 24;
  // Contains each alpha twice, since two channels of a pixel are multiplied at a time.
  const auto factors = reinterpret_cast<Channels>(alphas | alphas << 16);
  const auto multiplied = [&](Pixels channels) {
    const Channels products = reinterpret_cast<Channels>(channels) * factors + 128;
    return reinterpret_cast<Pixels>((products + (products >> 8)) >> 8);  // divides by 255, with rounding
  };
  const Pixels redAndBlue = multiplied(pixels & 0x00FF00FF);
  const Pixels green = multiplied((pixels >> 8) & 0x000000FF);
  return alphas << 24 | redAndBlue | green << 8;
}

}  // namespace runtime
