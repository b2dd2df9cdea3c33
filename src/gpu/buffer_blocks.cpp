#include "gpu/buffer_blocks.h"

#include <algorithm>
#include <array>

#include "runtime/log.h"

namespace gpu {

std::optional<std::size_t> BufferBlock::BigBuffer::take(std::size_t count) {
  std::size_t place = 0;
  for (const auto& [first, length] : taken) {
    if (first - place >= count) break;
    place = first + length;
  }
  if (buffer->elementsNumber() - place < count) return {};
  taken.emplace(place, count);
  return place;
}

BufferBlock::~BufferBlock() {
  if (!big_.vertices && big_.dynamic) {  // clears the triangles, since callers may draw the whole buffer
    std::ranges::fill(lock(), std::byte());
    big_.buffer->upload();
  }
  big_.taken.erase(big_.taken.find({first_, count_}));
  if (big_.grouped && big_.taken.empty()) {
    manager_.buffers_.remove_if([this](const BigBuffer& other) { return &other == &big_; });
  }
}

ManagedBuffer& BufferBlock::buffer() const { return *big_.buffer; }

std::span<std::byte> BufferBlock::lock() {
  position = 0;
  const std::size_t size = buffer().elementSizeInBytes();
  return buffer().lock(first_ * size, count_ * size);
}

void BufferBlock::writeTriangle(std::size_t base_vertex, std::uint16_t idx1, std::uint16_t idx2,
                                std::uint16_t idx3) {
  writeTriangles(base_vertex, std::array{idx1, idx2, idx3});
}

void BufferBlock::writeTriangles(std::size_t base_vertex, std::span<const std::uint16_t> indices,
                                 std::size_t first_triangle, std::optional<std::size_t> triangles) {
  indices = indices.subspan(3 * first_triangle);
  indices = indices.first(3 * triangles.value_or(indices.size() / 3));
  ASSERT(!big_.vertices && indices.size() <= count_ - position);
  std::vector<std::uint16_t> moved(indices.begin(), indices.end());
  for (std::uint16_t& index : moved) index = static_cast<std::uint16_t>(index + base_vertex);
  buffer().fillup((first_ + position) * sizeof(std::uint16_t), std::as_bytes(std::span(moved)));
  position += indices.size();
}

BufferBlockPtr HardwareBufferBlockManager::AcquireVertexBufferBlock(const VertexDeclaration& vdecl,
                                                                    std::size_t num_verts, bool dynamic) {
  return acquire(vdecl, dynamic, num_verts, std::max<std::size_t>(num_verts + num_verts / 4, 4096));
}

BufferBlockPtr HardwareBufferBlockManager::AcquireDynamicIndexBufferBlock(std::size_t num_triangles) {
  return acquire({}, true, 3 * num_triangles, std::max<std::size_t>(3 * num_triangles, 12288));
}

BufferBlockPtr HardwareBufferBlockManager::AllocateStaticIndexBufferBlock(std::size_t num_indices,
                                                                          const BufferBlock* group_with_block,
                                                                          std::size_t total_group_indices) {
  BigBuffer& big = group_with_block ? group_with_block->big_ : make({}, false, total_group_indices);
  big.grouped = true;
  BufferBlockPtr block = take(big, num_indices);
  ASSERT(block, "a group of indices is larger than announced");
  return block;
}

BufferBlockPtr HardwareBufferBlockManager::acquire(const std::optional<VertexDeclaration>& vertices,
                                                   bool dynamic, std::size_t count, std::size_t room) {
  for (BigBuffer& big : buffers_) {
    if (big.grouped || big.dynamic != dynamic || big.vertices != vertices) continue;
    if (BufferBlockPtr block = take(big, count)) return block;
  }
  return take(make(vertices, dynamic, room), count);
}

HardwareBufferBlockManager::BigBuffer& HardwareBufferBlockManager::make(
    const std::optional<VertexDeclaration>& vertices, bool dynamic, std::size_t room) {
  std::unique_ptr<ManagedBuffer> buffer;
  if (vertices) {
    buffer = std::make_unique<ManagedVertexBuffer>(context_, *vertices, room, dynamic);
  } else {
    buffer = std::make_unique<ManagedIndexBuffer>(context_, room, dynamic);
  }
  return buffers_.emplace_back(BigBuffer{std::move(buffer), vertices, dynamic});
}

BufferBlockPtr HardwareBufferBlockManager::take(BigBuffer& big, std::size_t count) {
  const auto first = big.take(count);
  return first ? BufferBlockPtr(new BufferBlock(*this, big, *first, count)) : nullptr;
}

}  // namespace gpu
