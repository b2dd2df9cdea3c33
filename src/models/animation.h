// Moves nodes along the tracks of an animation file. A track's keys are read from the file's bytes when they
// are needed. A broken file throws.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "models/animation_format.h"
#include "models/controllers.h"
#include "models/vertex_animation.h"

namespace models {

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
