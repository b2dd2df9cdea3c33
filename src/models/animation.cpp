#include "models/animation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "gpu/managed_context.h"
#include "runtime/log.h"

namespace models {

namespace {

using runtime::ByteReader;

constexpr std::size_t posSize = 12, rotSize = 16, scaleSize = 40;  // bytes of a value in the file

Vector3 readPos(ByteReader reader) {
  const double x = reader.read<float>(), y = reader.read<float>(), z = reader.read<float>();
  return {x, y, z};
}

Quaternion3D readRot(ByteReader reader) {
  const double x = reader.read<float>(), y = reader.read<float>(), z = reader.read<float>(),
               w = reader.read<float>();
  return {x, y, z, w};
}

struct ScaleValue {
  Matrix4 matrix;
  double determinantSign;  // -1 if the node is also mirrored, otherwise 1
};

ScaleValue readScale(ByteReader reader) {
  Matrix4 matrix = Matrix4().setIdentity();
  // The upper 3 x 3 elements
  for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) matrix.column_major[i] = reader.read<float>();
  return {.matrix = matrix, .determinantSign = reader.read<float>()};
}

std::string readName(ByteReader& reader) { return std::string(reader.take(reader.read<std::uint8_t>())); }

// Reads the seconds between two keys. A single key needs no valid value.
double readInterval(ByteReader& reader, std::uint32_t numKeys) {
  const double interval = reader.read<float>();
  ASSERT(numKeys < 2 || (std::isfinite(interval) && interval > 0), "an animation's keys have no distance");
  return interval;
}

}  // namespace

// Vertices

VertexAnimation3D::VertexAnimation3D(ByteReader& file, gpu::ManagedContext3D& context,
                                     gpu::HardwareBufferBlockManager& blocks) {
  const auto mark = file.read<std::uint32_t>();
  ASSERT(mark == animation_format::recordMark);
  num_frames = file.read<std::uint32_t>();
  frame_interval = readInterval(file, num_frames);
  duration = num_frames > 1 ? (num_frames - 1) * frame_interval : 0;
  node_name = readName(file);
  node_name_hash = file.read<std::uint32_t>();
  num_verts_per_frame = file.read<std::uint32_t>();
  num_indices_per_frame = file.read<std::uint32_t>();

  const std::uint64_t numVertices = std::uint64_t{num_verts_per_frame} * num_frames,
                      numIndices = std::uint64_t{num_indices_per_frame} * num_frames;
  ASSERT(num_frames > 0 && numVertices <= gpu::ManagedVertexBuffer::maxVertices &&
             numIndices <= gpu::ManagedIndexBuffer::maxIndices,
         "a vertex animation has too many vertices or no frames");
  const std::string_view vertices = file.take(VERTEX_SIZE * numVertices), indices = file.take(2 * numIndices);
  for (ByteReader reader(indices); reader.left() > 0;) {
    const auto index = reader.read<std::uint16_t>();
    ASSERT(index < numVertices, "an index has no vertex");
  }

  vbuff = std::make_shared<gpu::ManagedVertexBuffer>(
      context, gpu::KnownVertexDeclarations::XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0, numVertices);
  vbuff->fillup(0, std::as_bytes(std::span(vertices)));
  if (numIndices == 0) return;
  // Null begins a new group of blocks, which share a buffer. This is the only block of its group.
  iblock = blocks.AllocateStaticIndexBufferBlock(numIndices, nullptr, /*total_group_indices=*/numIndices);
  std::ranges::copy(std::as_bytes(std::span(indices)), iblock->lock().begin());
}

void VertexAnimation3D::update(const core::SampleLocationInfo& loc) {
  // The vertices of frame 4, for example, also contain their positions in frame 5. So frame 4 is drawn
  // between the two, on the way from 4 to 5 as well as back from 5 to 4 (`reverse`).
  const int drawnFrame = loc.reverse ? loc.end_key : loc.start_key;
  frame_offset_index = std::size_t{num_indices_per_frame} * drawnFrame;
  src_factor = loc.reverse ? loc.factor : 1 - loc.factor;  // the weight of the positions in frame 4
  dest_factor = 1 - src_factor;
}

// A track

void AnimTrack::readChannels(ByteReader& reader) {
  using namespace animation_format;
  for (;;) {
    const auto tag = reader.read<std::uint8_t>();
    if (tag == CHANNELS_END) return;
    ASSERT(tag >= POS_CHANNEL_TAG && tag <= SCALE_CHANNEL_TAG,
           ("unknown animation channel found: " + std::to_string(tag)).c_str());
    const bool hasKeys = reader.read<std::uint8_t>() & 1;
    if (tag == POS_CHANNEL_TAG) {
      pos_chan = hasKeys ? readKeys(reader, posSize) : Channel();
      if (!hasKeys) alt_pos_chan = readPos(ByteReader(reader.take(posSize)));
    } else if (tag == ROT_CHANNEL_TAG) {
      rot_chan = hasKeys ? readKeys(reader, rotSize) : Channel();
      if (!hasKeys) alt_rot_chan = readRot(ByteReader(reader.take(rotSize)));
    } else {
      scale_chan = hasKeys ? readKeys(reader, scaleSize) : Channel();
      if (!hasKeys) {
        const ScaleValue scale = readScale(ByteReader(reader.take(scaleSize)));
        alt_scale_chan_mat = scale.matrix;
        alt_scale_chan_dsign = scale.determinantSign;
      }
    }
  }
}

// Notes where a channel's keys are in the file, checks them, and lets the reader continue after them.
AnimTrack::Channel AnimTrack::readKeys(ByteReader& reader, std::size_t value_size) const {
  const auto offsetInFile = [&] { return data->size() - reader.left(); };
  Channel channel;
  channel.indicesOffset = offsetInFile();
  ByteReader indices(reader.take(sizeof(std::uint16_t) * num_keys));
  const std::size_t poolSize = reader.read<std::uint32_t>();
  channel.valuesOffset = offsetInFile();
  reader.take(poolSize);
  const std::size_t numValues = poolSize / value_size;
  while (indices.left() > 0) {
    const auto index = indices.read<std::uint16_t>();
    ASSERT(index < numValues, "a key lies beyond its track's values");
  }
  return channel;
}

ByteReader AnimTrack::valueOf(int key, const Channel& channel, std::size_t value_size) const {
  const std::string_view file = *data;
  ByteReader indices(file.substr(channel.indicesOffset + sizeof(std::uint16_t) * key));
  const auto index = indices.read<std::uint16_t>();
  return ByteReader(file.substr(channel.valuesOffset + index * value_size, value_size));
}

void AnimTrack::getKey(int key, EvaluatedControllerData& output) const {
  ASSERT(key >= 0 && key < num_keys);
  // The caller's variables for the results; null for parts that it doesn't need
  Vector3* const position = output.in_pos;
  Quaternion3D* const rotation = output.in_rot;
  // A channel without keys has a constant value, such as `alt_pos_chan`.
  if (position) *position = pos_chan.hasKeys() ? readPos(valueOf(key, pos_chan, posSize)) : alt_pos_chan;
  if (rotation) *rotation = rot_chan.hasKeys() ? readRot(valueOf(key, rot_chan, rotSize)) : alt_rot_chan;
  if (!output.in_scale) return;  // its sign is never requested alone
  const ScaleValue scale = scale_chan.hasKeys() ? readScale(valueOf(key, scale_chan, scaleSize))
                                                : ScaleValue{alt_scale_chan_mat, alt_scale_chan_dsign};
  *output.in_scale = scale.matrix;
  if (output.in_scale_dsign) *output.in_scale_dsign = scale.determinantSign;
}

void AnimTrack::blend(int start_key, int end_key, double factor, EvaluatedControllerData& output) const {
  getKey(start_key, output);

  EvaluatedControllerData blendedParts = output;  // points to the same variables
  const bool isScaleConstant = !scale_chan.hasKeys();
  if (isScaleConstant) {  // as in most tracks; not blending it saves time
    blendedParts.in_scale = nullptr;
    blendedParts.in_scale_dsign = nullptr;
  }
  XForm3D endPose;
  EvaluatedControllerData endRequest = blendedParts.requestSameParts(endPose);
  getKey(end_key, endRequest);  // writes to `endPose`
  blendedParts.blendWith(endPose, factor);
}

void AnimTrack::eval(double t, EvaluatedControllerData& output) const {
  if (num_keys == 1) return getKey(0, output);
  constexpr double almostAtEnd = 0.999999;  // so that there is always a next key to blend with
  const double position = (num_keys - 1) * std::clamp(t / duration, 0., almostAtEnd);
  const int key = static_cast<int>(position);
  blend(key, key + 1, position - key, output);
}

// A file

static std::shared_ptr<AnimTrack> readTrackHeader(ByteReader& reader) {
  const auto track = std::make_shared<AnimTrack>();
  track->node_name = readName(reader);
  reader.read<std::uint32_t>();  // reserved
  track->flags = reader.read<std::uint32_t>();
  ASSERT(!(track->flags & animation_format::splineKnots), "spline knot animation loading not implemented");
  return track;
}

// Adds each vertex animation to the track of its mesh.
static void readVertexAnimations(ByteReader& reader, const std::vector<std::shared_ptr<AnimTrack>>& tracks,
                                 gpu::ManagedContext3D& context, gpu::HardwareBufferBlockManager& blocks) {
  const auto mark = reader.read<std::uint32_t>();
  ASSERT(mark == animation_format::verticesMark);
  const auto numAnimations = reader.read<std::uint32_t>();
  reader.read<std::uint32_t>();  // reserved
  for (std::uint32_t i = 0; i < numAnimations; ++i) {
    const auto vanim = std::make_shared<const VertexAnimation3D>(reader, context, blocks);
    const auto track = std::ranges::find(tracks, vanim->node_name_hash, &AnimTrack::name_hash);
    ASSERT(track != tracks.end(), ("cannot find node " + vanim->node_name).c_str());
    (*track)->vanim = vanim;
  }
}

AnimationSetPtr AnimationSet::loadFromMemory(std::shared_ptr<const std::string> file,
                                             gpu::ManagedContext3D& context,
                                             gpu::HardwareBufferBlockManager& blocks) {
  ByteReader reader(*file);
  const auto mark = reader.read<std::uint32_t>();
  ASSERT(mark == animation_format::mark || mark == animation_format::markWithVertices);
  reader.read<std::uint32_t>();  // reserved
  const std::size_t numTracks = reader.read<std::uint32_t>();
  const auto numKeys = reader.read<std::uint32_t>();
  ASSERT(numKeys > 0 && numKeys <= std::numeric_limits<std::int32_t>::max(), "an animation has no keys");
  const double interval = readInterval(reader, numKeys);
  reader.read<float>();  // skips the duration, which follows from the other values
  ByteReader hashes(reader.take(sizeof(std::uint32_t) * numTracks));
  reader.read<std::uint32_t>();  // reserved

  const auto set = std::make_shared<AnimationSet>();
  set->num_keys = static_cast<int>(numKeys);
  set->duration = numKeys > 1 ? (numKeys - 1) * interval : 0;
  std::vector<std::shared_ptr<AnimTrack>> tracks;
  for (std::size_t i = 0; i < numTracks; ++i) {
    const std::shared_ptr<AnimTrack> track = readTrackHeader(reader);
    track->data = file;
    track->name_hash = hashes.read<std::uint32_t>();
    track->num_keys = set->num_keys;
    track->sample_interval = interval;
    track->duration = set->duration;
    const bool isHashNew = set->track_by_namehash.emplace(track->name_hash, i).second;
    ASSERT(isHashNew);
    tracks.push_back(track);
  }
  for (const auto& track : tracks) track->readChannels(reader);
  if (mark == animation_format::markWithVertices) readVertexAnimations(reader, tracks, context, blocks);
  set->tracks.assign(tracks.begin(), tracks.end());
  return set;
}

AnimTrackPtr AnimationSet::getTrack(std::uint32_t hash) const {
  const auto track = track_by_namehash.find(hash);
  return track == track_by_namehash.end() ? nullptr : tracks[track->second];
}

AnimTrackEvaluator::AnimTrackEvaluator(const core::GameClock& clock, AnimTrackPtr track)
    : FrameBasedPlayback(clock, track->num_keys, track->duration), track_(std::move(track)) {}

bool AnimTrackEvaluator::getValue(double t, unsigned playback_type, EvaluatedControllerData& value) const {
  // `t` is the played time, since the controller starts and pauses the animation. So no state of this object
  // is needed: the two keys around `t` only depend on the type, such as core::Playback::CYCLIC.
  const core::SampleLocationInfo place = findSampleLocationRegardlessState(t, playback_type);
  track_->blend(place.start_key, place.end_key, place.factor, value);
  return true;  // a track has a value at any time
}

}  // namespace models
