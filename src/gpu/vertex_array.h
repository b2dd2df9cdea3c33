// Lets a vertex shader read its inputs from a buffer of vertices.
#pragma once

#include "gpu/managed_buffer.h"
#include "gpu/shader_package.h"

namespace gpu {

// Throws if the vertices lack an attribute that the shader reads.
void checkInputs(const ShaderSource& shader, const VertexDeclaration& vertices);

// OpenGL keeps the bound vertices in an object of this name. All functions except `forget` need the window's
// OpenGL context.
class VertexArray {
 public:
  void create();  // also called after the device was lost
  void free();
  void select();  // for the next draws
  // Binds the vertices' attributes to the shader's inputs, unless they are bound already.
  void bind(const ShaderSource& shader, ManagedVertexBuffer& vertices);
  void forget() { shader_ = nullptr; }  // lets the next call of `bind` bind them again

 private:
  unsigned name_ = 0;
  // What is bound; `shader_` is null if this isn't known.
  const ShaderSource* shader_ = nullptr;
  const ManagedVertexBuffer* vertices_ = nullptr;
};

}  // namespace gpu
