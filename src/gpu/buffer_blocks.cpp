#include "gpu/buffer_blocks.h"

#include <algorithm>
#include <array>

#include "runtime/log.h"

namespace gpu {

// For buffers of indices
static constexpr std::optional<VertexDeclaration> noVertexFormat;

// Reserves elements in the first gap that is large enough. Returns the position of the first element; not set
// if there is no such gap.
std::optional<std::size_t> BufferBlock::BigBuffer::reserveFirstGap(std::size_t count) {
  std::size_t gapBegin = 0;
  for (const auto& [blockBegin, blockLength] : usedRanges) {  // from the buffer's beginning to its end
    const std::size_t gapLength = blockBegin - gapBegin;
    if (gapLength >= count) break;
    gapBegin = blockBegin + blockLength;
  }
  const std::size_t numElementsLeft = buffer->elementsNumber() - gapBegin;
  if (numElementsLeft < count) return {};
  usedRanges.emplace(gapBegin, count);
  return gapBegin;
}

// Frees the block's part of the shared buffer.
BufferBlock::~BufferBlock() {
  const bool hasDynamicTriangles = sharedBuffer_.isIndexBuffer() && sharedBuffer_.dynamic;
  if (hasDynamicTriangles) {  // callers may draw the whole buffer, and zeros make triangles invisible
    std::ranges::fill(lock(), std::byte());
    sharedBuffer_.buffer->upload();
  }

  // Erases a single entry, since several empty blocks may have the same range.
  const auto ownRange = sharedBuffer_.usedRanges.find({first_, count_});
  sharedBuffer_.usedRanges.erase(ownRange);

  // Destroys a group's buffer with its last block. Other buffers stay, since new blocks can use them.
  const bool wasLastOfGroup = sharedBuffer_.reservedForGroup && sharedBuffer_.usedRanges.empty();
  if (!wasLastOfGroup) return;
  manager_.buffers_.remove_if([this](const BigBuffer& other) { return &other == &sharedBuffer_; });
}

ManagedBuffer& BufferBlock::buffer() const { return *sharedBuffer_.buffer; }

std::span<std::byte> BufferBlock::lock() {
  position = 0;  // further triangles are written from the beginning
  const std::size_t elementSize = buffer().elementSizeInBytes();
  return buffer().lock(first_ * elementSize, count_ * elementSize);
}

void BufferBlock::writeTriangle(std::size_t baseVertex, std::uint16_t idx1, std::uint16_t idx2,
                                std::uint16_t idx3) {
  writeTriangles(baseVertex, std::array{idx1, idx2, idx3});
}

// Writes some of the triangles that `indices` describes, from `firstTriangle` on. `triangles` is their
// number; if it isn't set, all that follow are written. `baseVertex` is added to each index.
void BufferBlock::writeTriangles(std::size_t baseVertex, std::span<const std::uint16_t> indices,
                                 std::size_t firstTriangle, std::optional<std::size_t> triangles) {
  const std::span<const std::uint16_t> following = indices.subspan(3 * firstTriangle);
  const std::size_t numTriangles = triangles.value_or(following.size() / 3);
  const std::span<const std::uint16_t> chosen = following.first(3 * numTriangles);
  const std::size_t numFree = count_ - position;  // the block already contains `position` indices
  ASSERT(sharedBuffer_.isIndexBuffer() && chosen.size() <= numFree);

  std::vector<std::uint16_t> shifted(chosen.begin(), chosen.end());
  for (std::uint16_t& index : shifted) index = static_cast<std::uint16_t>(index + baseVertex);
  const std::size_t bufferIndex = first_ + position;  // since the block begins at `first_`
  const std::size_t offsetInBytes = bufferIndex * sizeof(std::uint16_t);
  buffer().fillup(offsetInBytes, std::as_bytes(std::span(shifted)));
  position += shifted.size();
}

// Returns a block in a buffer that contains vertices of this format, and may be shared with other blocks.
BufferBlockPtr HardwareBufferBlockManager::AcquireVertexBufferBlock(const VertexDeclaration& vdecl,
                                                                    std::size_t numVerts, bool dynamic) {
  // If a new buffer is needed, it also gets room for further blocks.
  const std::size_t withReserve = numVerts + numVerts / 4;
  const std::size_t newBufferSize = std::max<std::size_t>(withReserve, 4096);
  return acquire(vdecl, dynamic, numVerts, newBufferSize);
}

BufferBlockPtr HardwareBufferBlockManager::AcquireDynamicIndexBufferBlock(std::size_t numTriangles) {
  const std::size_t numIndices = 3 * numTriangles;
  const std::size_t newBufferSize = std::max<std::size_t>(numIndices, 12288);  // has room for further blocks
  return acquire(noVertexFormat, /*dynamic=*/true, numIndices, newBufferSize);
}

BufferBlockPtr HardwareBufferBlockManager::AllocateStaticIndexBufferBlock(std::size_t numIndices,
                                                                          const BufferBlock* groupWithBlock,
                                                                          std::size_t totalGroupIndices) {
  const bool isFirstOfGroup = groupWithBlock == nullptr;
  BigBuffer& groupBuffer = isFirstOfGroup ? createBuffer(noVertexFormat, /*dynamic=*/false, totalGroupIndices)
                                          : groupWithBlock->sharedBuffer_;
  groupBuffer.reservedForGroup = true;
  BufferBlockPtr block = createBlock(groupBuffer, numIndices);
  ASSERT(block, "a group of indices is larger than announced");
  return block;
}

// Creates a block in the first buffer of this kind with enough room, or else in a new one.
BufferBlockPtr HardwareBufferBlockManager::acquire(const std::optional<VertexDeclaration>& vertexFormat,
                                                   bool dynamic, std::size_t count,
                                                   std::size_t newBufferSize) {
  for (BigBuffer& big : buffers_) {
    const bool isOfThisKind = big.dynamic == dynamic && big.vertexFormat == vertexFormat;
    if (!isOfThisKind || big.reservedForGroup) continue;
    BufferBlockPtr block = createBlock(big, count);
    if (block) return block;
  }
  BigBuffer& newBuffer = createBuffer(vertexFormat, dynamic, newBufferSize);
  return createBlock(newBuffer, count);
}

// Creates a buffer for vertices of this format, or for indices if there is none.
HardwareBufferBlockManager::BigBuffer& HardwareBufferBlockManager::createBuffer(
    const std::optional<VertexDeclaration>& vertexFormat, bool dynamic, std::size_t size) {
  std::unique_ptr<ManagedBuffer> buffer;
  if (vertexFormat) {
    buffer = std::make_unique<ManagedVertexBuffer>(context_, *vertexFormat, size, dynamic);
  } else {
    buffer = std::make_unique<ManagedIndexBuffer>(context_, size, dynamic);
  }
  return buffers_.emplace_back(BigBuffer{std::move(buffer), vertexFormat, dynamic});
}

// Returns null if the buffer has no gap that is large enough.
BufferBlockPtr HardwareBufferBlockManager::createBlock(BigBuffer& big, std::size_t count) {
  const std::optional<std::size_t> first = big.reserveFirstGap(count);
  if (!first) return nullptr;
  return BufferBlockPtr(new BufferBlock(*this, big, *first, count));
}

}  // namespace gpu
