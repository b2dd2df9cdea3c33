// What everybody needs who draws with OpenGL ES 3.0. The context must be current.
#pragma once

#include <string>

#include "runtime/picture.h"

namespace runtime {

unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader);  // throws why not

// A texture to draw into
struct Layer {
  unsigned frameBuffer = 0, texture = 0;

  static Layer make(int width, int height);
  void free() const;
};

// As OpenGL wants it: red first in memory, and colours multiplied by alpha.
constexpr std::uint32_t premultiplied(Picture::Pixel pixel) {
  const std::uint32_t alpha = pixel >> 24;
  const auto channel = [&](int shift) { return ((pixel >> shift & 255) * alpha + 127) / 255; };
  return channel(16) | channel(8) << 8 | channel(0) << 16 | alpha << 24;
}

}  // namespace runtime
