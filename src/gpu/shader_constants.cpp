/*
 * Keeps a shader's constants in memory and copies them all to a uniform buffer when `send` finds
 * them changed. `create` has to come before `bindTo` and `send`.
 */
#include "gpu/shader_constants.h"

#include <GLES3/gl3.h>

#include <algorithm>

#include "runtime/log.h"

namespace gpu {

void ShaderConstants::set(std::size_t index, std::span<const Register> registers) {
  ASSERT(index + registers.size() <= registers_.size(), "a shader doesn't have that many constants");
  const auto firstChanged = registers_.begin() + static_cast<std::ptrdiff_t>(index);
  std::ranges::copy(registers, firstChanged);
  isSent_ = false;
}

void ShaderConstants::create() {
  const auto sizeInBytes = static_cast<GLsizeiptr>(registers_.size() * sizeof(Register));
  glGenBuffers(1, &buffer_);
  glBindBuffer(GL_UNIFORM_BUFFER, buffer_);
  // This only reserves the storage that glBufferSubData fills later; until then its content is
  // undefined.
  glBufferData(GL_UNIFORM_BUFFER, sizeInBytes, /*data=*/nullptr, GL_DYNAMIC_DRAW);
  // The new buffer lacks the registers kept here, so the next `send` has to copy them even if none
  // was set since.
  isSent_ = false;
}

void ShaderConstants::free() { glDeleteBuffers(1, &buffer_); }

void ShaderConstants::bindTo(unsigned bindingPoint) const {
  glBindBufferBase(GL_UNIFORM_BUFFER, bindingPoint, buffer_);
}

void ShaderConstants::send() {
  if (isSent_) return;
  isSent_ = true;
  const auto sizeInBytes = static_cast<GLsizeiptr>(registers_.size() * sizeof(Register));
  glBindBuffer(GL_UNIFORM_BUFFER, buffer_);
  glBufferSubData(GL_UNIFORM_BUFFER, /*offset=*/0, sizeInBytes, registers_.data());
}

}  // namespace gpu
