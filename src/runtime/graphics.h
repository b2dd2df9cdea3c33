// What everybody needs who draws with OpenGL ES 3.0. The context must be current.
#pragma once

#include <string>

#include "runtime/picture.h"

namespace runtime {

unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader);  // throws why not

// GL_BGRA_EXT: blue lies first in memory, as in pictures and in most windows. Software drivers fill such a
// texture, and from one, in half the time; not every driver has them.
constexpr int blueFirst = 0x80E1;

// A texture to draw into
struct Layer {
  unsigned frameBuffer = 0, texture = 0;

  static Layer make(int width, int height, int format = blueFirst);  // or GL_RGBA, where there is no such
  void free() const;
};

// Colours multiplied by alpha, as blending wants them
constexpr std::uint32_t premultiplied(Picture::Pixel pixel) {
  constexpr std::uint32_t even = 0x00FF00FF, half = 0x00800080;
  const std::uint32_t alpha = pixel >> 24;
  const auto pair = [&](std::uint32_t channels) {  // two at a time: divides by 255, and rounds
    const std::uint32_t product = (channels & even) * alpha + half;
    return (product + (product >> 8 & even)) >> 8 & even;
  };
  return pair(pixel) | pair(pixel >> 8 & 255) << 8 | alpha << 24;
}
constexpr std::uint32_t redFirst(std::uint32_t blueFirst) {
  return (blueFirst & 0xFF00FF00) | (blueFirst >> 16 & 255) | (blueFirst & 255) << 16;
}

}  // namespace runtime
