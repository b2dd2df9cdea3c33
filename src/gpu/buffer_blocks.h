// Lets many small meshes share a few large buffers. Each mesh has its own block of adjacent vertices or
// indices.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "gpu/managed_buffer.h"

namespace gpu {

// A large buffer, in which blocks reserve ranges.
class SharedBuffer {
 public:
  explicit SharedBuffer(std::unique_ptr<ManagedBuffer> buffer) : buffer(std::move(buffer)) {}

  const std::unique_ptr<ManagedBuffer> buffer;

  // Reserves elements in the first gap that is large enough. Returns the position of the first element; not
  // set if there is no such gap.
  std::optional<std::size_t> reserve(std::size_t count);
  void release(std::size_t first, std::size_t count);

 private:
  struct Range {
    std::size_t first, count;  // the number of elements may be 0, for a mesh without triangles
    auto operator<=>(const Range&) const = default;
  };
  std::multiset<Range> reserved_;
};
using SharedBufferPtr = std::shared_ptr<SharedBuffer>;

// A block of a large buffer. Destroying it frees the space for other blocks.
class BufferBlock {
 public:
  // The range has to be reserved already.
  BufferBlock(SharedBufferPtr sharedBuffer, std::size_t first, std::size_t count);
  virtual ~BufferBlock();
  BufferBlock(const BufferBlock&) = delete;

  std::size_t first() const { return first_; }  // position of the first element in the buffer
  std::size_t count() const { return count_; }
  ManagedBuffer& buffer() const { return *sharedBuffer_->buffer; }
  const SharedBufferPtr& sharedBuffer() const { return sharedBuffer_; }
  virtual std::span<std::byte> lock();  // returns the whole block; write to it before the next draw

 private:
  const SharedBufferPtr sharedBuffer_;
  const std::size_t first_, count_;
};
using BufferBlockPtr = std::unique_ptr<BufferBlock>;

// A block of indices that change often. Triangles are written one after another. The whole buffer can be
// drawn at once, since triangles disappear from it with their block.
class DynamicIndexBufferBlock : public BufferBlock {
 public:
  using BufferBlock::BufferBlock;
  ~DynamicIndexBufferBlock() override;

  std::span<std::byte> lock() final;  // also sets `position` back to the block's beginning
  std::size_t position = 0;           // the next triangle is written at this index of the block
  // `baseVertex` is added to each index.
  void writeTriangle(std::size_t baseVertex, std::uint16_t idx1, std::uint16_t idx2, std::uint16_t idx3);
  // Writes some of the triangles that `indices` describes, from `firstTriangle` on. `triangles` is their
  // number; if it isn't set, all that follow are written.
  void writeTriangles(std::size_t baseVertex, std::span<const std::uint16_t> indices,
                      std::size_t firstTriangle = 0, std::optional<std::size_t> triangles = {});
};

class HardwareBufferBlockManager {
 public:
  explicit HardwareBufferBlockManager(ManagedContext3D& context) : context_(context) {}

  // Returns a block in a buffer for vertices of this format. A new buffer gets a reserve for further blocks,
  // which counts towards the limit of `ManagedVertexBuffer::maxVertices`.
  BufferBlockPtr AcquireVertexBufferBlock(const VertexDeclaration& vdecl, std::size_t numVerts, bool dynamic);
  std::unique_ptr<DynamicIndexBufferBlock> AcquireDynamicIndexBufferBlock(std::size_t numTriangles);
  // Creates a block of a group. All blocks of a group share one buffer, which contains nothing else, and is
  // destroyed with the last of them. The group's first block creates this buffer: pass null, and the number
  // of indices of the whole group. For the others, pass one of the earlier blocks as `groupWithBlock`.
  BufferBlockPtr AllocateStaticIndexBufferBlock(std::size_t numIndices, const BufferBlock* groupWithBlock,
                                                std::size_t totalGroupIndices);

 private:
  struct VertexBuffer {
    VertexDeclaration format;
    bool isDynamic;
    SharedBufferPtr buffer;
  };

  ManagedContext3D& context_;
  // These stay when their blocks are destroyed, since new blocks can use them.
  std::vector<VertexBuffer> vertexBuffers_;
  std::vector<SharedBufferPtr> dynamicIndexBuffers_;
};

}  // namespace gpu
