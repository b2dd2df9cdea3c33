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
  const bool beginsInside = offset_bytes <= content_.size();
  const bool endsInside = beginsInside && size_bytes <= content_.size() - offset_bytes;
  ASSERT(endsInside, "a buffer is too short for what is written");

  // Notes that this range has changed. If another changed range ends where this one begins, it is extended,
  // since blocks are often written one after another.
  const std::size_t end = offset_bytes + size_bytes;
  const auto adjacent = std::ranges::find(dirtyRanges_, offset_bytes, &Range::second);
  if (adjacent != dirtyRanges_.end()) {
    adjacent->second = end;
  } else {
    dirtyRanges_.emplace_back(offset_bytes, end);
  }
  return std::span(content_).subspan(offset_bytes, size_bytes);
}

void ManagedBuffer::fillup(std::size_t offset_bytes, std::span<const std::byte> source) {
  const std::span<std::byte> target = lock(offset_bytes, source.size());
  std::ranges::copy(source, target.begin());
}

// Creates the buffer on the device at the first call. Later calls only send the ranges that have changed.
unsigned ManagedBuffer::upload() {
  const bool isUpToDate = glName_ && dirtyRanges_.empty();
  if (isUpToDate) return glName_;
  if (!makeCurrent()) return glName_;  // there is no device

  // Uses a separate binding point, so that no vertex array is changed.
  constexpr unsigned bindingPoint = GL_COPY_WRITE_BUFFER;
  const auto glSize = [](std::size_t bytes) { return static_cast<GLsizeiptr>(bytes); };
  const bool isNew = glName_ == 0;
  if (isNew) {
    const unsigned usage = is_dynamic_ ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW;
    glGenBuffers(1, &glName_);
    glBindBuffer(bindingPoint, glName_);
    glBufferData(bindingPoint, glSize(content_.size()), content_.data(), usage);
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
  std::string lines;
  for (std::size_t triangle = 0; triangle < num_tris; ++triangle) {
    const std::size_t firstCorner = first_index + 3 * triangle;
    const std::string a = std::to_string(indexAt(firstCorner));
    const std::string b = std::to_string(indexAt(firstCorner + 1));
    const std::string c = std::to_string(indexAt(firstCorner + 2));
    lines += "tri " + std::to_string(triangle) + ": " + a + ", " + b + ", " + c + "\n";
  }
  return lines;
}

std::uint16_t ManagedIndexBuffer::indexAt(std::size_t position) const {
  std::uint16_t index = 0;
  const std::span<const std::byte> bytes = content().subspan(position * sizeof index, sizeof index);
  std::memcpy(&index, bytes.data(), sizeof index);
  return index;
}

}  // namespace gpu
