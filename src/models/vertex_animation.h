// An animation of a mesh's vertices, such as those of a waving banner.
#pragma once

#include <memory>
#include <string>

#include "core/playback.h"
#include "gpu/buffer_blocks.h"
#include "runtime/bytes.h"

namespace models {

// All frames are in one buffer, and each vertex also contains its position in the next frame. Copies share
// the buffers, but each shows its own frame.
class VertexAnimation3D {
 public:
  VertexAnimation3D(runtime::ByteReader& file, gpu::ManagedContext3D& context,
                    gpu::HardwareBufferBlockManager& blocks);

  std::string node_name;
  std::uint32_t node_name_hash = 0;
  std::uint32_t num_frames = 0, num_verts_per_frame = 0, num_indices_per_frame = 0;
  double frame_interval = 0, duration = 0;
  std::shared_ptr<gpu::ManagedVertexBuffer> vbuff;
  std::shared_ptr<gpu::BufferBlock> iblock;  // null if there are no indices

  // Set by `update` for drawing: where the frame's indices begin, and the weights of each vertex's position
  // in this frame and in the next one
  std::size_t frame_offset_index = 0;
  double src_factor = 1, dest_factor = 0;
  void update(const core::SampleLocationInfo& loc);

  static constexpr std::size_t VERTEX_SIZE = 40;
};

}  // namespace models
