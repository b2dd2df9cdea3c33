#include "gpu/managed_buffer.h"

#include <GLES3/gl3.h>

#include <algorithm>

#include "runtime/log.h"

namespace gpu {

ManagedBuffer::ManagedBuffer(ManagedContext3D& context, std::size_t element_size, std::size_t num_elements,
                             bool is_dynamic)
    : Resource(context),
      element_size_(element_size),
      is_dynamic_(is_dynamic),
      content_(element_size * num_elements) {}

ManagedBuffer::~ManagedBuffer() {
  if (native_ && makeCurrent()) glDeleteBuffers(1, &native_);
}

std::span<std::byte> ManagedBuffer::lock(std::size_t offset_bytes, std::size_t size_bytes) {
  ASSERT(offset_bytes <= content_.size() && size_bytes <= content_.size() - offset_bytes,
         "a buffer is too short for what is written");
  const std::size_t end = offset_bytes + size_bytes;
  const auto before = std::ranges::find(dirty_, offset_bytes, &Range::second);
  if (before != dirty_.end()) {
    before->second = end;
  } else {
    dirty_.emplace_back(offset_bytes, end);
  }
  return std::span(content_).subspan(offset_bytes, size_bytes);
}

void ManagedBuffer::fillup(std::size_t offset_bytes, std::span<const std::byte> source) {
  std::ranges::copy(source, lock(offset_bytes, source.size()).begin());
}

unsigned ManagedBuffer::upload() {
  if ((native_ && dirty_.empty()) || !makeCurrent()) return native_;
  // Uses a separate binding point, so that no vertex array is changed.
  constexpr unsigned place = GL_COPY_WRITE_BUFFER;
  const auto size = [](std::size_t bytes) { return static_cast<GLsizeiptr>(bytes); };
  if (!native_) {
    glGenBuffers(1, &native_);
    glBindBuffer(place, native_);
    glBufferData(place, size(content_.size()), content_.data(),
                 is_dynamic_ ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW);
  } else {
    glBindBuffer(place, native_);
    for (const auto& [begin, end] : dirty_) {
      glBufferSubData(place, size(begin), size(end - begin), content_.data() + begin);
    }
  }
  dirty_.clear();
  return native_;
}

ManagedVertexBuffer::ManagedVertexBuffer(ManagedContext3D& context, const VertexDeclaration& declaration,
                                         std::size_t num_verts, bool is_dynamic)
    : ManagedBuffer(context, declaration.vertexSizeInBytes(), num_verts, is_dynamic),
      vertexDeclaration(declaration) {
  ASSERT(num_verts <= 65535);
}

ManagedIndexBuffer::ManagedIndexBuffer(ManagedContext3D& context, std::size_t num_indices, bool is_dynamic)
    : ManagedBuffer(context, sizeof(std::uint16_t), num_indices, is_dynamic) {
  ASSERT(num_indices < 0xF0000);
}

std::string ManagedIndexBuffer::traceBackingContent(std::size_t first_index, std::size_t num_tris) const {
  std::string lines;
  for (std::size_t triangle = 0; triangle < num_tris; ++triangle) {
    lines += "tri " + std::to_string(triangle);
    for (std::size_t corner = 0; corner < 3; ++corner) {
      std::uint16_t index = 0;
      const auto bytes = content().subspan(2 * (first_index + 3 * triangle + corner), sizeof index);
      std::ranges::copy(bytes, std::as_writable_bytes(std::span(&index, 1)).begin());
      lines += (corner == 0 ? ": " : ", ") + std::to_string(index);
    }
    lines += '\n';
  }
  return lines;
}

}  // namespace gpu
