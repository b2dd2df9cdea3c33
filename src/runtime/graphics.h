// Helpers for code that draws with OpenGL ES 3.0. The context must be current.
#pragma once

#include <string>

#include "runtime/picture.h"

namespace runtime {

// Throws std::runtime_error with the driver's message.
unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader);

// GL_BGRA_EXT: blue is the first byte, as in pictures and most windows. Software drivers read and write such
// textures twice as fast, but not every driver supports them.
constexpr int blueFirst = 0x80E1;

// A texture that can be drawn into
struct Layer {
  unsigned frameBuffer = 0, texture = 0;

  // Creates a layer of this size. If the driver doesn't support `format`, GL_RGBA is used.
  static Layer make(int width, int height, int format = blueFirst);
  void free() const;
};

// Multiplies the colours by alpha, as blending needs them.
constexpr std::uint32_t premultiplied(Picture::Pixel pixel) {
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

}  // namespace runtime
