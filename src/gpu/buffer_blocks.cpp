/*
 * Places blocks of vertices or indices in large buffers by first fit, and frees their space when
 * they are destroyed. The acquire calls ask the existing buffers of their kind for a gap, and
 * create a new buffer only if none has one; static index groups get a buffer of their own. The set
 * of ranges in a shared buffer records what is taken, so a block has to release exactly the range
 * it was created with.
 */
#include "gpu/buffer_blocks.h"

#include <algorithm>
#include <array>

#include "runtime/log.h"

namespace gpu {

// Walks the ranges by position, which works because reservations never overlap. If 0 to 99 and 150
// to 199 are taken, a count of 40 returns 100, while 60 passes both and returns 200, if the buffer
// has at least 260 elements.
std::optional<std::size_t> SharedBuffer::reserve(std::size_t count) {
  std::size_t gapBegin = 0;
  for (const Range& range : reserved_) {  // from the buffer's beginning to its end
    const std::size_t gapLength = range.first - gapBegin;
    if (gapLength >= count) break;
    gapBegin = range.first + range.count;
  }
  const std::size_t numElementsLeft = buffer->elementsNumber() - gapBegin;
  if (numElementsLeft < count) return {};
  reserved_.insert({gapBegin, count});
  return gapBegin;
}

void SharedBuffer::release(std::size_t first, std::size_t count) {
  // Erases a single entry, since several empty blocks may have the same range.
  reserved_.erase(reserved_.find({first, count}));
}

BufferBlock::BufferBlock(SharedBufferPtr sharedBuffer, std::size_t first, std::size_t count)
    : sharedBuffer_(std::move(sharedBuffer)), first_(first), count_(count) {}

// The block still holds its shared pointer here, so the buffer exists even if this was its last
// block.
BufferBlock::~BufferBlock() { sharedBuffer_->release(first_, count_); }

std::span<std::byte> BufferBlock::lock() {
  const std::size_t elementSize = buffer().elementSizeInBytes();
  return buffer().lock(first_ * elementSize, count_ * elementSize);
}

// Runs before the base destructor, so the indices are cleared while the range is still reserved;
// afterwards another block may get it.
DynamicIndexBufferBlock::~DynamicIndexBufferBlock() {
  std::ranges::fill(lock(), std::byte());  // triangles whose corners are all the same aren't visible
  buffer().upload();
}

std::span<std::byte> DynamicIndexBufferBlock::lock() {
  position = 0;
  return BufferBlock::lock();
}

void DynamicIndexBufferBlock::writeTriangle(std::size_t baseVertex, std::uint16_t idx1, std::uint16_t idx2,
                                            std::uint16_t idx3) {
  writeTriangles(baseVertex, std::array{idx1, idx2, idx3});
}

void DynamicIndexBufferBlock::writeTriangles(std::size_t baseVertex, std::span<const std::uint16_t> indices,
                                             std::size_t firstTriangle,
                                             std::optional<std::size_t> triangles) {
  const std::span<const std::uint16_t> following = indices.subspan(3 * firstTriangle);
  // With 12 indices and `firstTriangle` 1, 9 follow, which makes 3 triangles. One or two leftover
  // indices are ignored.
  const std::size_t numTriangles = triangles.value_or(following.size() / 3);
  const std::span<const std::uint16_t> chosen = following.first(3 * numTriangles);
  ASSERT(position + chosen.size() <= count(), "the block is too short for these triangles");

  std::vector<std::uint16_t> shifted(chosen.begin(), chosen.end());
  // The sum has to fit in 16 bits, otherwise the cast wraps it: 65530 + 10 would become 4.
  for (std::uint16_t& index : shifted) index = static_cast<std::uint16_t>(index + baseVertex);
  const std::size_t positionInBuffer = first() + position;
  const std::size_t offsetInBytes = positionInBuffer * sizeof(std::uint16_t);
  buffer().fillup(offsetInBytes, std::as_bytes(std::span(shifted)));
  position += shifted.size();
}

// Returns null if the buffer has no gap that is large enough.
template <class Block>
static std::unique_ptr<Block> createBlock(const SharedBufferPtr& buffer, std::size_t count) {
  const std::optional<std::size_t> first = buffer->reserve(count);
  if (!first) return nullptr;
  return std::make_unique<Block>(buffer, *first, count);
}

BufferBlockPtr HardwareBufferBlockManager::AcquireVertexBufferBlock(const VertexDeclaration& vdecl,
                                                                    std::size_t numVerts, bool dynamic) {
  for (const auto& [format, isDynamic, buffer] : vertexBuffers_) {
    const bool isOfThisKind = format == vdecl && isDynamic == dynamic;
    if (!isOfThisKind) continue;
    BufferBlockPtr block = createBlock<BufferBlock>(buffer, numVerts);
    if (block) return block;
  }

  // For 10000 vertices this is 12500; for 1000 it is 1250, which is then raised to 4096. The size
  // is never below `numVerts`, so the new block fits.
  const std::size_t withReserve = numVerts + numVerts / 4;
  const std::size_t size = std::max<std::size_t>(withReserve, 4096);
  const auto newBuffer =
      std::make_shared<SharedBuffer>(std::make_unique<ManagedVertexBuffer>(context_, vdecl, size, dynamic));
  vertexBuffers_.push_back({vdecl, dynamic, newBuffer});
  return createBlock<BufferBlock>(newBuffer, numVerts);
}

std::unique_ptr<DynamicIndexBufferBlock> HardwareBufferBlockManager::AcquireDynamicIndexBufferBlock(
    std::size_t numTriangles) {
  const std::size_t numIndices = 3 * numTriangles;
  for (const SharedBufferPtr& buffer : dynamicIndexBuffers_) {
    auto block = createBlock<DynamicIndexBufferBlock>(buffer, numIndices);
    if (block) return block;
  }

  // A request for 5000 triangles needs 15000 indices, and gets a buffer that it fills completely.
  const std::size_t size = std::max<std::size_t>(numIndices, 12288);  // has room for further blocks
  const auto newBuffer = std::make_shared<SharedBuffer>(
      std::make_unique<ManagedIndexBuffer>(context_, size, /*isDynamic=*/true));
  dynamicIndexBuffers_.push_back(newBuffer);
  return createBlock<DynamicIndexBufferBlock>(newBuffer, numIndices);
}

BufferBlockPtr HardwareBufferBlockManager::AllocateStaticIndexBufferBlock(std::size_t numIndices,
                                                                          const BufferBlock* groupWithBlock,
                                                                          std::size_t totalGroupIndices) {
  SharedBufferPtr groupBuffer;  // only its blocks keep it alive
  if (groupWithBlock) {
    groupBuffer = groupWithBlock->sharedBuffer();
  } else {
    groupBuffer =
        std::make_shared<SharedBuffer>(std::make_unique<ManagedIndexBuffer>(context_, totalGroupIndices));
  }
  // With a total of 300, blocks of 120 and 180 begin at 0 and 120. The total only matters for the
  // first block, which sets the buffer's size.
  BufferBlockPtr block = createBlock<BufferBlock>(groupBuffer, numIndices);
  ASSERT(block, "a group of indices is larger than announced");
  return block;
}

}  // namespace gpu
