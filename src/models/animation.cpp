#include "models/animation.h"

#include <algorithm>
#include <limits>

#include "models/animation_format.h"
#include "runtime/log.h"

namespace models {

namespace {

using runtime::ByteReader;

constexpr std::size_t pos_size = 12, rot_size = 16, scale_size = 40;  // bytes of a value in the file

Vector3 readPos(std::string_view bytes) {
  ByteReader reader(bytes);
  const double x = reader.read<float>();
  const double y = reader.read<float>();
  const double z = reader.read<float>();
  return {x, y, z};
}

Quaternion3D readRot(std::string_view bytes) {
  ByteReader reader(bytes);
  const double x = reader.read<float>();
  const double y = reader.read<float>();
  const double z = reader.read<float>();
  const double w = reader.read<float>();
  return {x, y, z, w};
}

struct ScaleValue {
  Matrix4 matrix;
  double determinant_sign;  // -1 if the node is also mirrored, otherwise 1
};

ScaleValue readScale(std::string_view bytes) {
  ByteReader reader(bytes);
  Matrix4 matrix = Matrix4().setIdentity();
  // The file contains only the upper 3 x 3 elements, column by column.
  for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) matrix.column_major[i] = reader.read<float>();
  const double determinant_sign = reader.read<float>();
  return {.matrix = matrix, .determinant_sign = determinant_sign};
}

}  // namespace

// A track

// Reads the channels of one track. A channel contains either keys, or a single value that never changes.
void AnimTrack::readChannels(ByteReader& reader) {
  using namespace animation_format;
  for (;;) {
    const auto tag = reader.read<std::uint8_t>();
    switch (tag) {
      case POS_CHANNEL_TAG:
        pos_keys = readKeys(reader, pos_size);
        if (!pos_keys) alt_pos_chan = readPos(reader.take(pos_size));
        break;
      case ROT_CHANNEL_TAG:
        rot_keys = readKeys(reader, rot_size);
        if (!rot_keys) alt_rot_chan = readRot(reader.take(rot_size));
        break;
      case SCALE_CHANNEL_TAG:
        scale_keys = readKeys(reader, scale_size);
        if (!scale_keys) {
          const ScaleValue scale = readScale(reader.take(scale_size));
          alt_scale_chan_mat = scale.matrix;
          alt_scale_chan_dsign = scale.determinant_sign;
        }
        break;
      case CHANNELS_END:
        return;
      default:
        ASSERT(false, ("unknown animation channel found: " + std::to_string(tag)).c_str());
    }
  }
}

// Checks a channel's keys, and returns where they are in the file. Not set if the channel has none; its only
// value then follows.
std::optional<AnimTrack::Keys> AnimTrack::readKeys(ByteReader& reader, std::size_t value_size) const {
  const auto channel_flags = reader.read<std::uint8_t>();
  const bool has_keys = channel_flags & 1;
  if (!has_keys) return std::nullopt;

  Keys keys;
  keys.indices_offset = data->size() - reader.left();  // the reader's place in the file
  ByteReader indices(reader.take(sizeof(std::uint16_t) * num_keys));
  const std::size_t bytes_of_values = reader.read<std::uint32_t>();
  keys.values_offset = data->size() - reader.left();
  reader.take(bytes_of_values);  // skips the values, which are read when they are needed

  const std::size_t num_values = bytes_of_values / value_size;
  while (indices.left() > 0) {
    const auto index = indices.read<std::uint16_t>();
    ASSERT(index < num_values, "a key lies beyond its track's values");
  }
  return keys;
}

// Returns the bytes of a key's value. The file contains an index for each key, since keys may share a value.
std::string_view AnimTrack::valueOf(int key, const Keys& keys, std::size_t value_size) const {
  const std::string_view file = *data;
  const std::size_t index_offset = keys.indices_offset + sizeof(std::uint16_t) * key;
  const auto index = ByteReader(file.substr(index_offset)).read<std::uint16_t>();
  return file.substr(keys.values_offset + index * value_size, value_size);
}

void AnimTrack::getKey(int key, EvaluatedControllerData& output) const {
  ASSERT(key >= 0 && key < num_keys);
  // The caller's variables for the results; null for parts that it doesn't need
  Vector3* const position = output.in_pos;
  Quaternion3D* const rotation = output.in_rot;
  Matrix4* const scale = output.in_scale;
  double* const scale_sign = output.in_scale_dsign;  // never requested without the scale

  if (position) *position = pos_keys ? readPos(valueOf(key, *pos_keys, pos_size)) : alt_pos_chan;
  if (rotation) *rotation = rot_keys ? readRot(valueOf(key, *rot_keys, rot_size)) : alt_rot_chan;
  if (!scale) return;
  ScaleValue value{.matrix = alt_scale_chan_mat, .determinant_sign = alt_scale_chan_dsign};
  if (scale_keys) value = readScale(valueOf(key, *scale_keys, scale_size));
  *scale = value.matrix;
  if (scale_sign) *scale_sign = value.determinant_sign;
}

// Sets the requested parts of the pose between two keys. `factor` is 0 at the start key, and 1 at the end
// key.
void AnimTrack::blend(int start_key, int end_key, double factor, EvaluatedControllerData& output) const {
  getKey(start_key, output);

  EvaluatedControllerData blended_parts = output;  // points to the same variables
  const bool is_scale_constant = !scale_keys;
  if (is_scale_constant) {  // as in most tracks; not blending it saves time
    blended_parts.in_scale = nullptr;
    blended_parts.in_scale_dsign = nullptr;
  }
  XForm3D end_pose;
  EvaluatedControllerData end_request = blended_parts.requestSameParts(end_pose);
  getKey(end_key, end_request);  // writes to `end_pose`
  blended_parts.blendWith(end_pose, /*weightOfPose=*/factor);
}

// Unlike a track that is played, this doesn't return to the first key after the last one.
void AnimTrack::eval(double t, EvaluatedControllerData& output) const {
  if (num_keys == 1) return getKey(0, output);
  constexpr double almost_at_end = 0.999999;  // so that there is always a next key to blend with
  const double progress = std::clamp(t / duration, 0., almost_at_end);
  // Such as 2.25: a quarter of the way from key 2 to key 3
  const double exact_key = (num_keys - 1) * progress;
  const int key = static_cast<int>(exact_key);
  blend(key, key + 1, /*factor=*/exact_key - key, output);
}

// A file

// Reads which node a track moves. Its channels follow later in the file.
static std::shared_ptr<AnimTrack> readTrackHeader(ByteReader& reader) {
  const auto track = std::make_shared<AnimTrack>();
  track->node_name = animation_format::readName(reader);
  reader.read<std::uint32_t>();  // reserved
  track->flags = reader.read<std::uint32_t>();
  const bool has_spline_knots = track->flags & animation_format::spline_knots;
  ASSERT(!has_spline_knots, "spline knot animation loading not implemented");
  return track;
}

// Adds each vertex animation to the track of its mesh.
static void readVertexAnimations(ByteReader& reader, const std::vector<std::shared_ptr<AnimTrack>>& tracks,
                                 gpu::ManagedContext3D& context, gpu::HardwareBufferBlockManager& blocks) {
  const auto mark = reader.read<std::uint32_t>();
  ASSERT(mark == animation_format::vertices_mark);
  const auto num_animations = reader.read<std::uint32_t>();
  reader.read<std::uint32_t>();  // reserved
  for (std::uint32_t i = 0; i < num_animations; ++i) {
    const auto vanim = std::make_shared<const VertexAnimation3D>(reader, context, blocks);
    const auto track = std::ranges::find(tracks, vanim->node_name_hash, &AnimTrack::name_hash);
    ASSERT(track != tracks.end(), ("cannot find node " + vanim->node_name).c_str());
    (*track)->vanim = vanim;
  }
}

// Reads an animation file: a track for each node that moves, and the vertex animations of meshes, if any.
AnimationSetPtr AnimationSet::loadFromMemory(std::shared_ptr<const std::string> file,
                                             gpu::ManagedContext3D& context,
                                             gpu::HardwareBufferBlockManager& blocks) {
  ByteReader reader(*file);
  const auto mark = reader.read<std::uint32_t>();
  const bool has_vertex_animations = mark == animation_format::mark_with_vertices;
  ASSERT(mark == animation_format::mark || has_vertex_animations);
  reader.read<std::uint32_t>();  // reserved
  const std::size_t num_tracks = reader.read<std::uint32_t>();
  const auto num_keys = reader.read<std::uint32_t>();
  ASSERT(num_keys > 0 && num_keys <= std::numeric_limits<std::int32_t>::max(), "an animation has no keys");
  const double interval = animation_format::readInterval(reader, num_keys);
  reader.read<float>();  // skips the duration, which follows from the other values
  ByteReader hashes(reader.take(sizeof(std::uint32_t) * num_tracks));
  reader.read<std::uint32_t>();  // reserved

  const auto set = std::make_shared<AnimationSet>();
  set->num_keys = static_cast<int>(num_keys);
  if (num_keys > 1) set->duration = (num_keys - 1) * interval;
  // The file first contains the headers of all tracks, and then their channels.
  std::vector<std::shared_ptr<AnimTrack>> tracks;
  for (std::size_t i = 0; i < num_tracks; ++i) {
    const std::shared_ptr<AnimTrack> track = readTrackHeader(reader);
    track->data = file;  // keys are read from it when they are needed
    track->name_hash = hashes.read<std::uint32_t>();
    track->num_keys = set->num_keys;
    track->sample_interval = interval;
    track->duration = set->duration;
    // `getTrack` finds the track by the hash of its node's name.
    const bool is_hash_new = set->track_by_namehash.emplace(track->name_hash, i).second;
    ASSERT(is_hash_new);
    tracks.push_back(track);
  }
  for (const auto& track : tracks) track->readChannels(reader);
  if (has_vertex_animations) readVertexAnimations(reader, tracks, context, blocks);
  set->tracks.assign(tracks.begin(), tracks.end());
  return set;
}

AnimTrackPtr AnimationSet::getTrack(std::uint32_t hash) const {
  const auto entry = track_by_namehash.find(hash);
  if (entry == track_by_namehash.end()) return nullptr;
  const std::size_t index = entry->second;
  return tracks[index];
}

AnimTrackEvaluator::AnimTrackEvaluator(const core::GameClock& clock, AnimTrackPtr track)
    : FrameBasedPlayback(clock, track->num_keys, track->duration), track_(std::move(track)) {}

// Called by the controller for each sample. Sets the requested parts of the node's pose.
bool AnimTrackEvaluator::getValue(double t, unsigned playback_type, EvaluatedControllerData& value) const {
  // `t` is the played time: the controller has already subtracted pauses. So the two keys around it only
  // depend on the type, such as core::Playback::CYCLIC.
  const core::SampleLocationInfo place = findSampleLocationRegardlessState(t, playback_type);
  track_->blend(place.start_key, place.end_key, place.factor, value);
  return true;  // a track has a value at any time
}

}  // namespace models
