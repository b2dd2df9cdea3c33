// Moves nodes along the tracks of an animation file. A track's keys are read from the file's bytes when they
// are needed. A broken file throws.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "models/controllers.h"
#include "models/vertex_animation.h"
#include "runtime/bytes.h"

namespace models {

// The movement of one node: its pose at evenly spaced keys.
class AnimTrack {
 public:
  std::string node_name;
  std::uint32_t name_hash = 0, flags = 0;
  int num_keys = 0;
  double sample_interval = 0, duration = 0;
  std::shared_ptr<const VertexAnimation3D> vanim;

  // These set those parts of the output whose pointers aren't null.
  void getKey(int key, EvaluatedControllerData& output) const;
  void blend(int start_key, int end_key, double factor, EvaluatedControllerData& output) const;
  // Sets the pose after `t` seconds, from the first key at 0 to the last one at `duration`. This is the
  // movement as it was recorded. AnimTrackEvaluator plays it as a loop.
  void eval(double t, EvaluatedControllerData& output) const;

 private:
  friend class AnimationSet;
  // Where the file contains a channel's keys: for each key an index, and the values to which these refer
  struct Keys {
    std::size_t indices_offset, values_offset;
  };
  void readChannels(runtime::ByteReader& reader);
  std::optional<Keys> readKeys(runtime::ByteReader& reader, std::size_t value_size) const;
  std::string_view valueOf(int key, const Keys& keys, std::size_t value_size) const;

  std::shared_ptr<const std::string> data;  // the whole file
  // Channels whose value never changes have no keys, but one of the alternative values below.
  std::optional<Keys> pos_keys, rot_keys, scale_keys;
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

// Plays a track on a controller's channel. After its last key, the node returns to the first one within the
// same duration. So a loop needs no copy of its first key at the end. An animation that plays once also ends
// on its first key.
class AnimTrackEvaluator final : public IControllerChannelEvaluator, core::FrameBasedPlayback {
 public:
  AnimTrackEvaluator(const core::GameClock& clock, AnimTrackPtr track);
  bool getValue(double t, unsigned playback_type, EvaluatedControllerData& value) const override;

 private:
  const AnimTrackPtr track_;
};

}  // namespace models
