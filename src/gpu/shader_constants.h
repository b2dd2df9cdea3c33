// The constants of the selected vertex shader or pixel shader.
#pragma once

#include <span>
#include <vector>

#include "gpu/shader_package.h"

namespace gpu {

// Changes are kept here until a draw sends them to the device. Functions from `create` on need the window's
// OpenGL context.
class ShaderConstants {
 public:
  explicit ShaderConstants(std::size_t numRegisters) : registers_(numRegisters) {}

  void set(std::size_t index, std::span<const Register> registers);  // the registers from `index` on

  void create();  // also called after the device was lost
  void free();
  void bindTo(unsigned bindingPoint) const;  // from which the shader reads them
  void send();                               // if they have changed

 private:
  std::vector<Register> registers_;
  bool isSent_ = false;
  unsigned buffer_ = 0;  // its OpenGL name
};

}  // namespace gpu
