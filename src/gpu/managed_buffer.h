// Vertex and index buffers. Each keeps a copy of its content; changes are sent to the device with the next
// draw.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "gpu/resource.h"
#include "gpu/vertex_declaration.h"

namespace gpu {

class ManagedBuffer : public Resource {
 public:
  ~ManagedBuffer() override;

  std::size_t elementSizeInBytes() const { return elementSize_; }
  std::size_t elementsNumber() const { return content_.size() / elementSize_; }

  // Returns a part of the buffer. Write to it before the next draw.
  std::span<std::byte> lock(std::size_t offsetBytes, std::size_t sizeBytes);
  void fillup(std::size_t offsetBytes, std::span<const std::byte> source);
  unsigned upload();  // sends changes to the device; returns the buffer's OpenGL name

  using Range = std::pair<std::size_t, std::size_t>;  // first changed byte, and the one after the last
  std::span<const Range> dirtyRanges() const { return dirtyRanges_; }  // not sent to the device yet

 protected:
  std::span<const std::byte> content() const { return content_; }
  ManagedBuffer(ManagedContext3D& context, std::size_t elementSize, std::size_t numElements, bool isDynamic);

 private:
  void recover() override { glName_ = 0; }  // lets `upload` create the buffer again
  void addDirtyRange(std::size_t begin, std::size_t end);

  const std::size_t elementSize_;
  const bool isDynamic_;  // its content changes often
  std::vector<std::byte> content_;
  std::vector<Range> dirtyRanges_;
  unsigned glName_ = 0;  // 0 until the first upload
};

class ManagedVertexBuffer : public ManagedBuffer {
 public:
  static constexpr std::size_t maxVertices = 65535;  // since indices have 16 bits
  ManagedVertexBuffer(ManagedContext3D& context, const VertexDeclaration& declaration, std::size_t numVerts,
                      bool isDynamic = false);

  const VertexDeclaration vertexDeclaration;
};

class ManagedIndexBuffer : public ManagedBuffer {  // indices have 16 bits
 public:
  static constexpr std::size_t maxIndices = 0xF0000 - 1;
  ManagedIndexBuffer(ManagedContext3D& context, std::size_t numIndices, bool isDynamic = false);

  // Describes triangles for debugging, with one line for each.
  std::string traceBackingContent(std::size_t firstIndex, std::size_t numTris) const;

 private:
  std::uint16_t indexAt(std::size_t position) const;
};

}  // namespace gpu
