// Shaders and layers for code that draws with OpenGL ES 3.0. The context must be current.
#pragma once

#include <string>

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

}  // namespace runtime
