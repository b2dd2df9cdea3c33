// Puts the vertices and indices of a model file into buffers, from which they are drawn.
//
// The file contains them as raw bytes, and says for each mesh where its part begins. All meshes share one
// vertex buffer, except for a model's skin, which has its own. Indices count from the buffer's beginning.
#pragma once

#include <string_view>

#include "models/nodes.h"

namespace models {

// Throws if a mesh's part lies outside the file, or if an index has no vertex.
class MeshBuffers {
 public:
  using VertexBufferPtr = std::shared_ptr<gpu::ManagedVertexBuffer>;

  MeshBuffers(gpu::ManagedContext3D& context, gpu::HardwareBufferBlockManager& blocks,
              std::string_view mesh_data)
      : context_(context), blocks_(blocks), mesh_data_(mesh_data), mesh_data_left_(mesh_data.size()) {}

  // Creates the skin's buffer. Its vertices are the first ones in the file.
  VertexBufferPtr createSkinBuffer(const gpu::VertexDeclaration& format, std::uint32_t num_vertices);

  // These only note where the file contains a mesh's vertices, or the indices of one of its chunks.
  void addVertices(const gpu::VertexDeclaration& format, std::uint32_t num_vertices, std::int64_t offset);
  void addIndices(std::shared_ptr<TrianglesChunk> chunk, std::int64_t offset, bool belongs_to_skin);

  // Creates the buffer for the vertices of all meshes; null if none were added.
  VertexBufferPtr createVertexBuffer() const;
  // Creates a buffer for the indices that were added since the last call, and gives each chunk its part.
  void finalizeCommonIndexBlock();

 private:
  struct WaitingChunk {  // a chunk that has no place in an index buffer yet
    std::shared_ptr<TrianglesChunk> chunk;
    std::string_view indices;
    bool belongs_to_skin;
  };
  std::string_view takeMeshData(std::int64_t offset, std::uint64_t size);

  gpu::ManagedContext3D& context_;
  gpu::HardwareBufferBlockManager& blocks_;
  const std::string_view mesh_data_;
  std::uint64_t mesh_data_left_;  // bytes that the model may still take from `mesh_data_`

  std::uint64_t num_skin_vertices_ = 0;
  // The vertices of all meshes except the skin
  const gpu::VertexDeclaration* rigid_vblock_vdecl = nullptr;  // their format; null if there are none
  std::vector<std::string_view> rigid_vblock_ranges;
  std::uint64_t rigid_vblock_verts = 0;  // their number
  std::vector<WaitingChunk> common_iblock_chunks;
};

}  // namespace models
