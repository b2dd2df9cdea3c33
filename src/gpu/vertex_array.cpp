/*
 * Connects a shader's inputs to the attributes of a vertex buffer that have the same semantics. A
 * shader and its vertices should pass `checkInputs` before `bind` gets them, as `bind`
 * dereferences each attribute it looks up. The settings are kept by the vertex array that is
 * current, so `select` comes before `bind`.
 */
#include "gpu/vertex_array.h"

#include <GLES3/gl3.h>

#include "runtime/log.h"

namespace gpu {

void checkInputs(const ShaderSource& shader, const VertexDeclaration& vertices) {
  for (const auto& [stream, semantic] : shader.attributes) {
    if (vertices.find(semantic)) continue;
    const std::string missing(nameOf(semantic));
    const std::string message =
        "cannot find attribute with semantic " + missing + " in vertex declaration: " + vertices.toString();
    ASSERT(false, message.c_str());
  }
}

void VertexArray::create() { glGenVertexArrays(1, &name_); }

void VertexArray::free() { glDeleteVertexArrays(1, &name_); }

void VertexArray::select() {
  glBindVertexArray(name_);
  forget();
}

// Tells OpenGL where the bound vertices contain an attribute. `stream` is its number in the shader.
static void bindAttribute(unsigned stream, const VertexDeclaration::Element& element,
                          std::size_t vertexSize) {
  const auto stride = static_cast<int>(vertexSize);
  // An attribute that follows a FLOAT3 has offset 3 and starts at byte 12.
  const std::size_t offsetInBytes = sizeof(std::uint32_t) * element.offset;
  const auto* offset = reinterpret_cast<const void*>(offsetInBytes);  // OpenGL expects a pointer
  glEnableVertexAttribArray(stream);
  if (element.type == VertexAttributeType::BYTES4) {
    constexpr bool isNormalized = true;  // the shader gets numbers from 0 to 1
    glVertexAttribPointer(stream, 4, GL_UNSIGNED_BYTE, isNormalized, stride, offset);
  } else {
    const int numFloats = static_cast<int>(element.type);  // FLOAT1 is 1, and so on
    glVertexAttribPointer(stream, numFloats, GL_FLOAT, false, stride, offset);
  }
}

void VertexArray::bind(const ShaderSource& shader, ManagedVertexBuffer& vertices) {
  const unsigned buffer = vertices.upload();  // vertices that stay bound may also have changed
  // Compares addresses, not contents. Both must match, so `forget` needs to clear only one of
  // them.
  const bool areBoundAlready = shader_ == &shader && vertices_ == &vertices;
  if (areBoundAlready) return;

  // Must precede the loop over the attributes: glVertexAttribPointer records the buffer that is
  // bound when it is called.
  glBindBuffer(GL_ARRAY_BUFFER, buffer);
  constexpr unsigned maxShaderAttributes = 8;
  // Inputs that only the previous shader used would otherwise stay enabled and keep pointing to
  // its buffer.
  for (unsigned stream = 0; stream < maxShaderAttributes; ++stream) glDisableVertexAttribArray(stream);
  const VertexDeclaration& declaration = vertices.vertexDeclaration;
  for (const auto& [stream, semantic] : shader.attributes) {
    bindAttribute(stream, *declaration.find(semantic), declaration.vertexSizeInBytes());
  }
  shader_ = &shader;
  vertices_ = &vertices;
}

}  // namespace gpu
