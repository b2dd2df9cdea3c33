// Lets the device draw with any vertex shader and any pixel shader. OpenGL can only use a program that is
// linked from both, so the program of each pair is kept as long as its shaders exist.
#pragma once

#include <memory>
#include <vector>

#include "gpu/shader_package.h"

namespace gpu {

// The shaders read their constants from the binding point of their stage.
enum ShaderStage { vertex_shader, pixel_shader };

// All functions need the window's OpenGL context.
class ShaderPrograms {
 public:
  void use(const ShaderSourcePtr& vertex, const ShaderSourcePtr& pixel);  // in the next draws
  void forgetUsed() { used_ = 0; }  // called after others may have drawn in the same OpenGL context

  void free();
  void forget();  // called after the device was lost, and all programs with it

 private:
  struct Program {
    std::weak_ptr<const ShaderSource> vertex, pixel;
    unsigned name;
  };
  unsigned findOrCreate(const ShaderSourcePtr& vertex, const ShaderSourcePtr& pixel);
  void deleteUnneeded();

  std::vector<Program> programs_;
  unsigned used_ = 0;  // the OpenGL name of the program in use; 0 if it isn't known
};

}  // namespace gpu
