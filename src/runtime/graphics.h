// OpenGL objects that take several calls to create. The context must be current for every function.
#pragma once

#include <string>

namespace runtime {

// As in OpenGL, the caller must delete these objects, or just forget them when the context is lost: their
// names may then belong to objects of the next context.

// Links two shaders, and returns the program's name. Throws std::runtime_error with the driver's messages.
unsigned makeProgram(const std::string& vertexShader, const std::string& fragmentShader);

// GL_BGRA_EXT: blue is the first byte, as in pictures and most windows. Software drivers read and write such
// textures twice as fast, but not every driver supports them.
constexpr int blueFirst = 0x80E1;

// A texture that can be drawn into
struct Layer {
  unsigned frameBuffer = 0, texture = 0;

  // Creates a layer of this size. If the driver can't draw into textures of this format, GL_RGBA is used.
  static Layer make(int width, int height, int format = blueFirst);
  void free() const;
};

}  // namespace runtime
