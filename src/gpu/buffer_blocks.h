// Lets many small meshes share a few large buffers. Each mesh has its own block of adjacent vertices or
// indices.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <set>
#include <span>

#include "gpu/managed_buffer.h"

namespace gpu {

class HardwareBufferBlockManager;

// A block of a large buffer. Destroying it frees the space for other blocks.
class BufferBlock {
 public:
  ~BufferBlock();
  BufferBlock(const BufferBlock&) = delete;

  std::size_t first() const { return first_; }  // position of the first element in the buffer
  std::size_t count() const { return count_; }
  ManagedBuffer& buffer() const;
  std::span<std::byte> lock();  // returns the whole block; write to it before the next draw
  // These are for blocks of indices. Triangles are written one after another, and `baseVertex` is added to
  // their indices.
  std::size_t position = 0;  // number of indices that were written so far
  void writeTriangle(std::size_t baseVertex, std::uint16_t idx1, std::uint16_t idx2, std::uint16_t idx3);
  void writeTriangles(std::size_t baseVertex, std::span<const std::uint16_t> indices,
                      std::size_t firstTriangle = 0, std::optional<std::size_t> triangles = {});

 private:
  friend class HardwareBufferBlockManager;
  struct BigBuffer {
    std::unique_ptr<ManagedBuffer> buffer;
    std::optional<VertexDeclaration> vertexFormat;  // not set for buffers of indices
    bool isIndexBuffer() const { return !vertexFormat; }
    bool dynamic = false;
    bool reservedForGroup = false;  // only contains blocks of one group
    // First element and number of elements of each block, which may be 0 for a chunk without triangles
    std::multiset<std::pair<std::size_t, std::size_t>> usedRanges = {};

    std::optional<std::size_t> reserveFirstGap(std::size_t count);
  };
  BufferBlock(HardwareBufferBlockManager& manager, BigBuffer& big, std::size_t first, std::size_t count)
      : manager_(manager), sharedBuffer_(big), first_(first), count_(count) {}

  HardwareBufferBlockManager& manager_;
  BigBuffer& sharedBuffer_;
  const std::size_t first_, count_;
};
using BufferBlockPtr = std::unique_ptr<BufferBlock>;

class HardwareBufferBlockManager {  // has to outlive its blocks
 public:
  explicit HardwareBufferBlockManager(ManagedContext3D& context) : context_(context) {}

  BufferBlockPtr AcquireVertexBufferBlock(const VertexDeclaration& vdecl, std::size_t numVerts, bool dynamic);
  BufferBlockPtr AcquireDynamicIndexBufferBlock(std::size_t numTriangles);
  // Creates a block of a group. All blocks of a group share one buffer, which contains nothing else. The
  // group's first block creates this buffer: pass null, and the number of indices of the whole group. For the
  // others, pass one of the earlier blocks as `groupWithBlock`.
  BufferBlockPtr AllocateStaticIndexBufferBlock(std::size_t numIndices, const BufferBlock* groupWithBlock,
                                                std::size_t totalGroupIndices);

 private:
  friend class BufferBlock;
  using BigBuffer = BufferBlock::BigBuffer;
  BufferBlockPtr acquire(const std::optional<VertexDeclaration>& vertexFormat, bool dynamic,
                         std::size_t count, std::size_t newBufferSize);
  BigBuffer& createBuffer(const std::optional<VertexDeclaration>& vertexFormat, bool dynamic,
                          std::size_t size);
  BufferBlockPtr createBlock(BigBuffer& big, std::size_t count);

  ManagedContext3D& context_;
  std::list<BigBuffer> buffers_;
};

}  // namespace gpu
