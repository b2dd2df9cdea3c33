#include "gpu/managed_buffer.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstring>

#include "runtime/log.h"

namespace gpu {

ManagedBuffer::ManagedBuffer(ManagedContext3D& context, std::size_t element_size, std::size_t num_elements,
                             bool is_dynamic)
    : Resource(context),
      element_size_(element_size),
      is_dynamic_(is_dynamic),
      content_(element_size * num_elements) {}

ManagedBuffer::~ManagedBuffer() {
  if (glName_ && makeCurrent()) glDeleteBuffers(1, &glName_);
}

std::span<std::byte> ManagedBuffer::lock(std::size_t offset_bytes, std::size_t size_bytes) {
  ASSERT(offset_bytes <= content_.size() && size_bytes <= content_.size() - offset_bytes,
         "a buffer is too short for what is written");
  const std::size_t end = offset_bytes + size_bytes;
  // Extends the range that ends here, since blocks are often written one after another.
  const auto adjacent = std::ranges::find(dirtyRanges_, offset_bytes, &Range::second);
  if (adjacent != dirtyRanges_.end()) {
    adjacent->second = end;
  } else {
    dirtyRanges_.emplace_back(offset_bytes, end);
  }
  return std::span(content_).subspan(offset_bytes, size_bytes);
}

void ManagedBuffer::fillup(std::size_t offset_bytes, std::span<const std::byte> source) {
  std::ranges::copy(source, lock(offset_bytes, source.size()).begin());
}

unsigned ManagedBuffer::upload() {
  const bool isUpToDate = glName_ && dirtyRanges_.empty();
  if (isUpToDate || !makeCurrent()) return glName_;
  // Uses a separate binding point, so that no vertex array is changed.
  constexpr unsigned bindingPoint = GL_COPY_WRITE_BUFFER;
  const auto glSize = [](std::size_t bytes) { return static_cast<GLsizeiptr>(bytes); };
  if (!glName_) {
    glGenBuffers(1, &glName_);
    glBindBuffer(bindingPoint, glName_);
    glBufferData(bindingPoint, glSize(content_.size()), content_.data(),
                 is_dynamic_ ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW);
  } else {
    glBindBuffer(bindingPoint, glName_);
    for (const auto& [begin, end] : dirtyRanges_) {
      glBufferSubData(bindingPoint, glSize(begin), glSize(end - begin), content_.data() + begin);
    }
  }
  dirtyRanges_.clear();
  return glName_;
}

ManagedVertexBuffer::ManagedVertexBuffer(ManagedContext3D& context, const VertexDeclaration& declaration,
                                         std::size_t num_verts, bool is_dynamic)
    : ManagedBuffer(context, declaration.vertexSizeInBytes(), num_verts, is_dynamic),
      vertexDeclaration(declaration) {
  ASSERT(num_verts <= maxVertices);
}

ManagedIndexBuffer::ManagedIndexBuffer(ManagedContext3D& context, std::size_t num_indices, bool is_dynamic)
    : ManagedBuffer(context, sizeof(std::uint16_t), num_indices, is_dynamic) {
  ASSERT(num_indices <= maxIndices);
}

std::string ManagedIndexBuffer::traceBackingContent(std::size_t first_index, std::size_t num_tris) const {
  const auto indexAt = [this](std::size_t place) {
    std::uint16_t index = 0;
    const std::span<const std::byte> bytes = content().subspan(place * sizeof index, sizeof index);
    std::memcpy(&index, bytes.data(), sizeof index);
    return std::to_string(index);
  };
  std::string lines;
  for (std::size_t triangle = 0; triangle < num_tris; ++triangle) {
    const std::size_t corner = first_index + 3 * triangle;
    lines += "tri " + std::to_string(triangle) + ": " + indexAt(corner) + ", " + indexAt(corner + 1) + ", " +
             indexAt(corner + 2) + "\n";
  }
  return lines;
}

}  // namespace gpu
