/*
 * Keeps the content of vertex and index buffers in main memory and mirrors it to OpenGL buffers on
 * demand. Writers get a span from `lock`, which also notes the range as changed; `upload` later
 * sends the noted ranges and returns the OpenGL name. Because the copy outlives the device,
 * `recover` only has to reset the name, and the next `upload` sends everything again.
 */
#include "gpu/managed_buffer.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <cstring>

#include "runtime/log.h"

namespace gpu {

ManagedBuffer::ManagedBuffer(ManagedContext3D& context, std::size_t elementSize, std::size_t numElements,
                             bool isDynamic)
    : Resource(context),
      elementSize_(elementSize),
      isDynamic_(isDynamic),
      content_(elementSize * numElements) {}

ManagedBuffer::~ManagedBuffer() {
  // After a device loss `makeCurrent` fails, and the old name must not be deleted, since it may
  // belong to another object.
  if (glName_ && makeCurrent()) glDeleteBuffers(1, &glName_);
}

std::span<std::byte> ManagedBuffer::lock(std::size_t offsetBytes, std::size_t sizeBytes) {
  const bool beginsInside = offsetBytes <= content_.size();
  // Subtracting can't wrap, as the offset was checked first, while adding offset and size could
  // overflow. With 100 bytes and offset 90, a size of 20 fails because only 10 are left.
  const bool endsInside = beginsInside && sizeBytes <= content_.size() - offsetBytes;
  ASSERT(endsInside, "a buffer is too short for what is written");

  // The range is noted before the caller writes, so an `upload` between `lock` and the writing
  // would clear it and the device would miss the change.
  addDirtyRange(offsetBytes, offsetBytes + sizeBytes);
  return std::span(content_).subspan(offsetBytes, sizeBytes);
}

// If a known range ends where this one begins, it is extended, since a buffer is often written from its
// beginning to its end.
void ManagedBuffer::addDirtyRange(std::size_t begin, std::size_t end) {
  // Writing bytes 0 to 16 and then 16 to 24 leaves one range, 0 to 24. Other overlaps aren't
  // merged, so such bytes are sent twice.
  const auto previous = std::ranges::find(dirtyRanges_, begin, &Range::second);
  if (previous != dirtyRanges_.end()) {
    previous->second = end;
  } else {
    dirtyRanges_.emplace_back(begin, end);
  }
}

void ManagedBuffer::fillup(std::size_t offsetBytes, std::span<const std::byte> source) {
  const std::span<std::byte> target = lock(offsetBytes, source.size());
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
    const unsigned usage = isDynamic_ ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW;
    glGenBuffers(1, &glName_);
    glBindBuffer(bindingPoint, glName_);
    // Sends the whole copy, so the noted ranges are covered too and can be cleared below.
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
                                         std::size_t numVerts, bool isDynamic)
    : ManagedBuffer(context, declaration.vertexSizeInBytes(), numVerts, isDynamic),
      vertexDeclaration(declaration) {
  ASSERT(numVerts <= maxVertices);
}

ManagedIndexBuffer::ManagedIndexBuffer(ManagedContext3D& context, std::size_t numIndices, bool isDynamic)
    : ManagedBuffer(context, sizeof(std::uint16_t), numIndices, isDynamic) {
  ASSERT(numIndices <= maxIndices);
}

std::string ManagedIndexBuffer::traceBackingContent(std::size_t firstIndex, std::size_t numTris) const {
  std::string lines;
  for (std::size_t triangle = 0; triangle < numTris; ++triangle) {
    const std::size_t firstCorner = firstIndex + 3 * triangle;
    const std::string a = std::to_string(indexAt(firstCorner));
    const std::string b = std::to_string(indexAt(firstCorner + 1));
    const std::string c = std::to_string(indexAt(firstCorner + 2));
    lines += "tri " + std::to_string(triangle) + ": " + a + ", " + b + ", " + c + "\n";
  }
  return lines;
}

std::uint16_t ManagedIndexBuffer::indexAt(std::size_t position) const {
  std::uint16_t index = 0;
  // The caller must keep the position below `elementsNumber`, since `subspan` doesn't check it.
  const std::span<const std::byte> bytes = content().subspan(position * sizeof index, sizeof index);
  std::memcpy(&index, bytes.data(), sizeof index);
  return index;
}

}  // namespace gpu
