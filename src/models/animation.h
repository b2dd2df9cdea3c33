// Animation files contain each node's pose at evenly spaced keys, and the frames of meshes whose vertices
// move. Keys are read from the file's bytes when they are needed. A broken file throws.
//
// A file begins with its mark, the number of tracks T and of keys K, and the seconds between two keys. Then
// follow the hashes of the nodes' names, a header for each track, and for each track its channels: position,
// rotation and scale. A channel contains a single value, or else a table of K indices and the values that
// they refer to.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "gpu/buffer_blocks.h"
#include "models/controllers.h"
#include "runtime/bytes.h"

namespace models {

// Marks and codes in the file
namespace animation_format {
constexpr std::uint32_t mark = 0x38AC5AA6, mark_with_vertices = 0x38AC5AA7, vertices_mark = 0x487AAC94,
                        record_mark = 0xB3975AC3, spline_knots = 2;
enum Channel : std::uint8_t {
  POS_CHANNEL_TAG = 1,
  ROT_CHANNEL_TAG = 2,
  SCALE_CHANNEL_TAG = 3,
  CHANNELS_END = 255
};
}  // namespace animation_format

// An animation of a mesh's vertices. All frames are in one buffer, and each vertex also contains its position
// in the next frame. Copies share the buffers, but each shows its own frame.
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

class AnimTrack {
 public:
  std::string node_name;
  std::uint32_t name_hash = 0, flags = 0;
  int num_keys = 0;
  double sample_interval = 0, duration = 0;
  std::shared_ptr<const VertexAnimation3D> vanim;

  // These set those parts of the output whose pointers aren't null. `eval` interpolates between keys; for
  // times outside the track it returns the first or last key.
  void getKey(int key, EvaluatedControllerData& output) const;
  void eval(double t, EvaluatedControllerData& output) const;
  void blend(int start_key, int end_key, double factor, EvaluatedControllerData& output) const;

 private:
  friend class AnimationSet;
  // Where the file contains the index of each key's value, and the values
  struct Channel {
    std::size_t indices_offset = 0, values_offset = 0;  // 0 if the channel's value never changes
    bool hasKeys() const { return values_offset != 0; }
  };
  void readChannels(runtime::ByteReader& reader);
  void readPositions(runtime::ByteReader& reader, bool has_keys);
  void readRotations(runtime::ByteReader& reader, bool has_keys);
  void readScales(runtime::ByteReader& reader, bool has_keys);
  Channel readKeys(runtime::ByteReader& reader, std::size_t value_size) const;
  runtime::ByteReader valueOf(int key, const Channel& channel, std::size_t value_size) const;

  std::shared_ptr<const std::string> data;  // the whole file
  Channel pos_chan, rot_chan, scale_chan;
  // The values of channels without keys
  Vector3 alt_pos_chan;
  Quaternion3D alt_rot_chan;
  Matrix4 alt_scale_chan_mat = Matrix4().setIdentity();
  double alt_scale_chan_dsign = 1;
};
using AnimTrackPtr = std::shared_ptr<const AnimTrack>;

class AnimationSet {
 public:
  static std::shared_ptr<const AnimationSet> loadFromMemory(std::shared_ptr<const std::string> file,
                                                            gpu::ManagedContext3D& context,
                                                            gpu::HardwareBufferBlockManager& blocks);

  int num_keys = 0;
  double duration = 0;
  std::vector<AnimTrackPtr> tracks;
  AnimTrackPtr getTrack(std::uint32_t hash) const;  // null if the animation doesn't move the node

 private:
  std::unordered_map<std::uint32_t, std::size_t> track_by_namehash;
};
using AnimationSetPtr = std::shared_ptr<const AnimationSet>;

// Plays a track on a controller's channel. The keys are spread evenly over the duration, and the last one
// blends into the first. So a loop needs no copy of its first key at the end. An animation that plays once
// also ends on its first key.
class AnimTrackEvaluator final : public IControllerChannelEvaluator, core::FrameBasedPlayback {
 public:
  AnimTrackEvaluator(const core::GameClock& clock, AnimTrackPtr track);
  bool getValue(double t, unsigned playback_type, EvaluatedControllerData& value) const override;

 private:
  const AnimTrackPtr track_;
};

}  // namespace models
