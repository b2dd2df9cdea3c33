#include "models/mesh_buffers.h"

#include <algorithm>

#include "gpu/managed_context.h"
#include "runtime/bytes.h"
#include "runtime/log.h"

namespace models {

// Returns raw vertices or indices from the file. All meshes together mustn't take more bytes than the file
// contains, so that a small file can't produce a huge model. Meshes that share data name the earlier mesh.
std::string_view MeshBuffers::takeMeshData(std::int64_t offset, std::uint64_t size) {
  const auto begin = static_cast<std::uint64_t>(offset);
  const bool begins_in_file = offset >= 0 && begin <= mesh_data_.size();
  const bool ends_in_file = begins_in_file && size <= mesh_data_.size() - begin;
  ASSERT(ends_in_file && size <= mesh_data_left_, "a model's vertices or indices lie outside its file");
  mesh_data_left_ -= size;
  return mesh_data_.substr(begin, size);
}

// Vertices

MeshBuffers::VertexBufferPtr MeshBuffers::createSkinBuffer(const gpu::VertexDeclaration& format,
                                                           std::uint32_t num_vertices) {
  const std::uint64_t vertex_size = format.vertexSizeInBytes();
  const std::string_view vertices = takeMeshData(/*offset=*/0, num_vertices * vertex_size);
  auto buffer = std::make_shared<gpu::ManagedVertexBuffer>(context_, format, num_vertices);
  buffer->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices)));
  num_skin_vertices_ = num_vertices;
  return buffer;
}

void MeshBuffers::addVertices(const gpu::VertexDeclaration& format, std::uint32_t num_vertices,
                              std::int64_t offset) {
  if (!rigid_vblock_vdecl) rigid_vblock_vdecl = &format;
  // They will be in one buffer, so they need the same format.
  ASSERT(*rigid_vblock_vdecl == format, "two meshes differ in their vertex formats");
  const std::uint64_t size = num_vertices * std::uint64_t{format.vertexSizeInBytes()};
  rigid_vblock_ranges.push_back(takeMeshData(offset, size));
  rigid_vblock_verts += num_vertices;
}

MeshBuffers::VertexBufferPtr MeshBuffers::createVertexBuffer() const {
  if (!rigid_vblock_vdecl) return nullptr;
  auto buffer = std::make_shared<gpu::ManagedVertexBuffer>(context_, *rigid_vblock_vdecl, rigid_vblock_verts);
  std::size_t offset_in_bytes = 0;
  for (const std::string_view vertices_of_mesh : rigid_vblock_ranges) {  // raw bytes from the file
    buffer->fillup(offset_in_bytes, std::as_bytes(std::span(vertices_of_mesh)));
    offset_in_bytes += vertices_of_mesh.size();
  }
  return buffer;
}

// Indices

void MeshBuffers::addIndices(std::shared_ptr<TrianglesChunk> chunk, std::int64_t offset,
                             bool belongs_to_skin) {
  const std::uint64_t size = sizeof(std::uint16_t) * std::uint64_t{chunk->num_indices};
  const std::string_view indices = takeMeshData(offset, size);
  common_iblock_chunks.push_back({std::move(chunk), indices, belongs_to_skin});
}

// `indices` are bytes from the file, two for each index.
static void checkIndices(std::string_view indices, std::uint64_t num_vertices) {
  for (runtime::ByteReader reader(indices); reader.left() > 0;) {
    const auto index = reader.read<std::uint16_t>();
    ASSERT(index < num_vertices, "an index has no vertex");
  }
}

void MeshBuffers::finalizeCommonIndexBlock() {
  std::size_t total_indices = 0;
  for (const WaitingChunk& waiting : common_iblock_chunks) total_indices += waiting.chunk->num_indices;

  const gpu::BufferBlock* first_block = nullptr;
  for (const auto& [chunk, indices, belongs_to_skin] : common_iblock_chunks) {
    checkIndices(indices, belongs_to_skin ? num_skin_vertices_ : rigid_vblock_verts);
    if (indices.empty()) continue;

    // The first call passes null, which creates a buffer for all indices. Further blocks join the first one.
    chunk->ibuffer_block =
        blocks_.AllocateStaticIndexBufferBlock(chunk->num_indices, first_block, total_indices);
    std::ranges::copy(std::as_bytes(std::span(indices)), chunk->ibuffer_block->lock().begin());
    if (!first_block) first_block = chunk->ibuffer_block.get();
  }
  common_iblock_chunks.clear();
}

}  // namespace models
