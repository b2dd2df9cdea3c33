#include "models/vertex_animation.h"

#include <algorithm>

#include "gpu/managed_context.h"
#include "models/animation_format.h"
#include "runtime/log.h"

namespace models {

// `vertices` are the file's bytes for the vertices of all frames.
static std::shared_ptr<gpu::ManagedVertexBuffer> createVertexBuffer(gpu::ManagedContext3D& context,
                                                                    std::string_view vertices) {
  constexpr auto& format = gpu::KnownVertexDeclarations::XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0;
  const std::size_t num_vertices = vertices.size() / VertexAnimation3D::VERTEX_SIZE;
  auto buffer = std::make_shared<gpu::ManagedVertexBuffer>(context, format, num_vertices);
  buffer->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices)));
  return buffer;
}

// `indices` are the file's bytes for the indices of all frames. Returns null if there are none.
static std::shared_ptr<gpu::BufferBlock> createIndexBlock(gpu::HardwareBufferBlockManager& blocks,
                                                          std::string_view indices) {
  const std::size_t num_indices = indices.size() / sizeof(std::uint16_t);
  if (num_indices == 0) return nullptr;
  // Null begins a new group of blocks, which share a buffer. This is the only block of its group.
  std::shared_ptr<gpu::BufferBlock> block = blocks.AllocateStaticIndexBufferBlock(
      num_indices, /*group_with_block=*/nullptr, /*total_group_indices=*/num_indices);
  std::ranges::copy(std::as_bytes(std::span(indices)), block->lock().begin());
  return block;
}

// Reads one mesh's animation from the file, and writes its frames to buffers.
VertexAnimation3D::VertexAnimation3D(runtime::ByteReader& file, gpu::ManagedContext3D& context,
                                     gpu::HardwareBufferBlockManager& blocks) {
  const auto mark = file.read<std::uint32_t>();
  ASSERT(mark == animation_format::record_mark);
  num_frames = file.read<std::uint32_t>();
  frame_interval = animation_format::readInterval(file, num_frames);
  if (num_frames > 1) duration = (num_frames - 1) * frame_interval;
  node_name = animation_format::readName(file);
  node_name_hash = file.read<std::uint32_t>();
  num_verts_per_frame = file.read<std::uint32_t>();
  num_indices_per_frame = file.read<std::uint32_t>();

  // A broken file may contain huge numbers, so the products need 64 bits.
  const std::uint64_t num_vertices = std::uint64_t{num_verts_per_frame} * num_frames;
  const std::uint64_t num_indices = std::uint64_t{num_indices_per_frame} * num_frames;
  const bool fits_into_buffers = num_vertices <= gpu::ManagedVertexBuffer::maxVertices &&
                                 num_indices <= gpu::ManagedIndexBuffer::maxIndices;
  ASSERT(num_frames > 0 && fits_into_buffers, "a vertex animation has too many vertices or no frames");
  const std::string_view vertices = file.take(VERTEX_SIZE * num_vertices);
  const std::string_view indices = file.take(sizeof(std::uint16_t) * num_indices);
  for (runtime::ByteReader reader(indices); reader.left() > 0;) {
    const auto index = reader.read<std::uint16_t>();
    ASSERT(index < num_vertices, "an index has no vertex");
  }

  vbuff = createVertexBuffer(context, vertices);
  iblock = createIndexBlock(blocks, indices);
}

// Chooses the frame to draw, and the weights of the two positions that each of its vertices has.
void VertexAnimation3D::update(const core::SampleLocationInfo& loc) {
  // The vertices of frame 4, for example, contain their positions in frame 4 and in frame 5. So frame 4 is
  // drawn for all poses between the two. If the animation is played backward, frame 4 is the end key.
  const int drawn_frame = loc.reverse ? loc.end_key : loc.start_key;
  frame_offset_index = std::size_t{num_indices_per_frame} * drawn_frame;  // its first index in the buffer
  src_factor = loc.reverse ? loc.factor : 1 - loc.factor;  // the weight of the positions in frame 4
  dest_factor = 1 - src_factor;                            // and of those in frame 5
}

}  // namespace models
