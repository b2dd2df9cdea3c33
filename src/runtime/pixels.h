// Arithmetic with pixels: one or four at a time, each as 0xAARRGGBB.
#pragma once

#include <cstdint>
#include <cstring>

namespace runtime {

// Multiplies the colours by alpha, as blending needs them.
constexpr std::uint32_t premultiplied(std::uint32_t pixel) {
  const std::uint32_t alpha = pixel >> 24;
  // Multiplies two channels at a time, which are in bits 0 to 7 and 16 to 23.
  const auto multiplied = [alpha](std::uint32_t channels) {
    constexpr std::uint32_t bothChannels = 0x00FF00FF;
    constexpr std::uint32_t half = 0x00800080;
    const std::uint32_t product = (channels & bothChannels) * alpha + half;
    // Divides by 255, with rounding.
    return ((product + ((product >> 8) & bothChannels)) >> 8) & bothChannels;
  };
  const std::uint32_t redAndBlue = multiplied(pixel);
  const std::uint32_t green = multiplied((pixel >> 8) & 255);
  return alpha << 24 | redAndBlue | green << 8;
}

constexpr std::uint32_t swapRedAndBlue(std::uint32_t pixel) {
  const std::uint32_t alphaAndGreen = pixel & 0xFF00FF00;
  const std::uint32_t red = (pixel >> 16) & 255;
  const std::uint32_t blue = pixel & 255;
  return alphaAndGreen | blue << 16 | red;
}

// Adds each byte separately. A sum above 255 doesn't change the next byte.
constexpr std::uint32_t sumOfBytes(std::uint32_t one, std::uint32_t other) {
  constexpr std::uint32_t lowBits = 0x7F7F7F7F;  // all but the highest bit of each byte
  const std::uint32_t sumOfLowBits = (one & lowBits) + (other & lowBits);  // stays within each byte
  const std::uint32_t highestBits = (one ^ other) & ~lowBits;              // added without a carry
  return sumOfLowBits ^ highestBits;
}

// Four pixels. These functions use vector instructions that every processor has, but that compilers don't
// generate by themselves.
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

// Multiplies the colours of four pixels by their alpha.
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
