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
  const double x = reader.read<float>();
  const double y = reader.read<float>();
  const double z = reader.read<float>();
  return {x, y, z};
}

Quaternion3D readRot(ByteReader reader) {
  const double x = reader.read<float>();
  const double y = reader.read<float>();
  const double z = reader.read<float>();
  const double w = reader.read<float>();
  return {x, y, z, w};
}

struct ScaleValue {
  Matrix4 matrix;
  double determinantSign;  // -1 if the node is also mirrored, otherwise 1
};

ScaleValue readScale(ByteReader reader) {
  Matrix4 matrix = Matrix4().setIdentity();
  // The file contains only the upper 3 x 3 elements, column by column.
  for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) matrix.column_major[i] = reader.read<float>();
  const double determinantSign = reader.read<float>();  // -1 if the scale mirrors the node, otherwise 1
  return {.matrix = matrix, .determinantSign = determinantSign};
}

// Reads a text, which follows its length.
std::string readName(ByteReader& reader) {
  const std::size_t length = reader.read<std::uint8_t>();
  return std::string(reader.take(length));
}

// Reads the seconds between two keys. A single key needs no valid value.
double readInterval(ByteReader& reader, std::uint32_t numKeys) {
  const double interval = reader.read<float>();
  if (numKeys < 2) return interval;
  const bool isValid = std::isfinite(interval) && interval > 0;
  ASSERT(isValid, "an animation's keys have no distance");
  return interval;
}

}  // namespace

// Vertices

// `vertices` are the file's bytes for the vertices of all frames.
static std::shared_ptr<gpu::ManagedVertexBuffer> createVertexBuffer(gpu::ManagedContext3D& context,
                                                                    std::string_view vertices) {
  constexpr auto& format = gpu::KnownVertexDeclarations::XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0;
  const std::size_t numVertices = vertices.size() / VertexAnimation3D::VERTEX_SIZE;
  auto buffer = std::make_shared<gpu::ManagedVertexBuffer>(context, format, numVertices);
  buffer->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices)));
  return buffer;
}

// `indices` are the file's bytes for the indices of all frames. Returns null if there are none.
static std::shared_ptr<gpu::BufferBlock> createIndexBlock(gpu::HardwareBufferBlockManager& blocks,
                                                          std::string_view indices) {
  const std::size_t numIndices = indices.size() / sizeof(std::uint16_t);
  if (numIndices == 0) return nullptr;
  // Null begins a new group of blocks, which share a buffer. This is the only block of its group.
  std::shared_ptr<gpu::BufferBlock> block = blocks.AllocateStaticIndexBufferBlock(
      numIndices, /*group_with_block=*/nullptr, /*total_group_indices=*/numIndices);
  std::ranges::copy(std::as_bytes(std::span(indices)), block->lock().begin());
  return block;
}

// Reads one mesh's animation from the file, and writes its frames to buffers.
VertexAnimation3D::VertexAnimation3D(ByteReader& file, gpu::ManagedContext3D& context,
                                     gpu::HardwareBufferBlockManager& blocks) {
  const auto mark = file.read<std::uint32_t>();
  ASSERT(mark == animation_format::recordMark);
  num_frames = file.read<std::uint32_t>();
  frame_interval = readInterval(file, num_frames);
  if (num_frames > 1) duration = (num_frames - 1) * frame_interval;
  node_name = readName(file);
  node_name_hash = file.read<std::uint32_t>();
  num_verts_per_frame = file.read<std::uint32_t>();
  num_indices_per_frame = file.read<std::uint32_t>();

  // A broken file may contain huge numbers, so the products need 64 bits.
  const std::uint64_t numVertices = std::uint64_t{num_verts_per_frame} * num_frames;
  const std::uint64_t numIndices = std::uint64_t{num_indices_per_frame} * num_frames;
  const bool fitsIntoBuffers = numVertices <= gpu::ManagedVertexBuffer::maxVertices &&
                               numIndices <= gpu::ManagedIndexBuffer::maxIndices;
  ASSERT(num_frames > 0 && fitsIntoBuffers, "a vertex animation has too many vertices or no frames");
  const std::string_view vertices = file.take(VERTEX_SIZE * numVertices);
  const std::string_view indices = file.take(sizeof(std::uint16_t) * numIndices);
  for (ByteReader reader(indices); reader.left() > 0;) {
    const auto index = reader.read<std::uint16_t>();
    ASSERT(index < numVertices, "an index has no vertex");
  }

  vbuff = createVertexBuffer(context, vertices);
  iblock = createIndexBlock(blocks, indices);
}

// Chooses the frame to draw, and the weights of the two positions that each of its vertices has.
void VertexAnimation3D::update(const core::SampleLocationInfo& loc) {
  // The vertices of frame 4, for example, contain their positions in frame 4 and in frame 5. So frame 4 is
  // drawn for all poses between the two. If the animation is played backward, frame 4 is the end key.
  const int drawnFrame = loc.reverse ? loc.end_key : loc.start_key;
  frame_offset_index = std::size_t{num_indices_per_frame} * drawnFrame;  // its first index in the buffer
  src_factor = loc.reverse ? loc.factor : 1 - loc.factor;  // the weight of the positions in frame 4
  dest_factor = 1 - src_factor;                            // and of those in frame 5
}

// A track

// Reads the channels of one track. Each begins with its tag, such as POS_CHANNEL_TAG.
void AnimTrack::readChannels(ByteReader& reader) {
  using namespace animation_format;
  for (;;) {
    const auto tag = reader.read<std::uint8_t>();
    if (tag == CHANNELS_END) return;
    ASSERT(tag >= POS_CHANNEL_TAG && tag <= SCALE_CHANNEL_TAG,
           ("unknown animation channel found: " + std::to_string(tag)).c_str());
    const auto channelFlags = reader.read<std::uint8_t>();
    const bool hasKeys = channelFlags & 1;  // otherwise, the channel is a single value
    if (tag == POS_CHANNEL_TAG) {
      readPositions(reader, hasKeys);
    } else if (tag == ROT_CHANNEL_TAG) {
      readRotations(reader, hasKeys);
    } else {
      readScales(reader, hasKeys);
    }
  }
}

// Reads the node's position for each key, or a single position that it keeps during the whole animation.
void AnimTrack::readPositions(ByteReader& reader, bool has_keys) {
  if (has_keys) {
    pos_chan = readKeys(reader, posSize);  // `alt_pos_chan` isn't used then
  } else {
    pos_chan = {};
    alt_pos_chan = readPos(ByteReader(reader.take(posSize)));
  }
}

void AnimTrack::readRotations(ByteReader& reader, bool has_keys) {
  if (has_keys) {
    rot_chan = readKeys(reader, rotSize);
  } else {
    rot_chan = {};  // without keys, `alt_rot_chan` is used all the time
    alt_rot_chan = readRot(ByteReader(reader.take(rotSize)));
  }
}

void AnimTrack::readScales(ByteReader& reader, bool has_keys) {
  if (has_keys) {
    scale_chan = readKeys(reader, scaleSize);
  } else {
    scale_chan = {};  // without keys, this value is used all the time
    const ScaleValue scale = readScale(ByteReader(reader.take(scaleSize)));
    alt_scale_chan_mat = scale.matrix;
    alt_scale_chan_dsign = scale.determinantSign;
  }
}

// Notes where a channel's keys are in the file, checks them, and lets the reader continue after them.
AnimTrack::Channel AnimTrack::readKeys(ByteReader& reader, std::size_t value_size) const {
  Channel channel;
  channel.indicesOffset = data->size() - reader.left();  // the reader's place in the file
  ByteReader indices(reader.take(sizeof(std::uint16_t) * num_keys));
  const std::size_t bytesOfValues = reader.read<std::uint32_t>();
  channel.valuesOffset = data->size() - reader.left();
  reader.take(bytesOfValues);  // skips the values, which are read when they are needed

  const std::size_t numValues = bytesOfValues / value_size;
  while (indices.left() > 0) {
    const auto index = indices.read<std::uint16_t>();
    ASSERT(index < numValues, "a key lies beyond its track's values");
  }
  return channel;
}

// Returns a reader for a key's value. The file contains an index for each key, since keys may share a value.
ByteReader AnimTrack::valueOf(int key, const Channel& channel, std::size_t value_size) const {
  const std::string_view file = *data;
  const std::size_t indexOffset = channel.indicesOffset + sizeof(std::uint16_t) * key;
  const auto index = ByteReader(file.substr(indexOffset)).read<std::uint16_t>();
  const std::size_t valueOffset = channel.valuesOffset + index * value_size;
  return ByteReader(file.substr(valueOffset, value_size));
}

void AnimTrack::getKey(int key, EvaluatedControllerData& output) const {
  ASSERT(key >= 0 && key < num_keys);
  // The caller's variables for the results; null for parts that it doesn't need
  Vector3* const position = output.in_pos;
  Quaternion3D* const rotation = output.in_rot;
  Matrix4* const scale = output.in_scale;
  double* const scaleSign = output.in_scale_dsign;  // never requested without the scale

  // A channel without keys has a constant value, such as `alt_pos_chan`.
  if (position) *position = pos_chan.hasKeys() ? readPos(valueOf(key, pos_chan, posSize)) : alt_pos_chan;
  if (rotation) *rotation = rot_chan.hasKeys() ? readRot(valueOf(key, rot_chan, rotSize)) : alt_rot_chan;
  if (!scale) return;
  if (scale_chan.hasKeys()) {
    const ScaleValue value = readScale(valueOf(key, scale_chan, scaleSize));
    *scale = value.matrix;
    if (scaleSign) *scaleSign = value.determinantSign;
  } else {
    *scale = alt_scale_chan_mat;
    if (scaleSign) *scaleSign = alt_scale_chan_dsign;
  }
}

// Sets the requested parts of the pose between two keys. `factor` is 0 at the start key, and 1 at the end
// key.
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
  blendedParts.blendWith(endPose, /*weightOfPose=*/factor);
}

// Sets the requested parts to the pose after `t` seconds.
void AnimTrack::eval(double t, EvaluatedControllerData& output) const {
  if (num_keys == 1) return getKey(0, output);
  constexpr double almostAtEnd = 0.999999;  // so that there is always a next key to blend with
  const double progress = std::clamp(t / duration, 0., almostAtEnd);
  // Such as 2.25: a quarter of the way from key 2 to key 3
  const double exactKey = (num_keys - 1) * progress;
  const int key = static_cast<int>(exactKey);
  blend(key, key + 1, /*factor=*/exactKey - key, output);
}

// A file

// Reads which node a track moves. Its channels follow later in the file.
static std::shared_ptr<AnimTrack> readTrackHeader(ByteReader& reader) {
  const auto track = std::make_shared<AnimTrack>();
  track->node_name = readName(reader);
  reader.read<std::uint32_t>();  // reserved
  track->flags = reader.read<std::uint32_t>();
  const bool hasSplineKnots = track->flags & animation_format::splineKnots;
  ASSERT(!hasSplineKnots, "spline knot animation loading not implemented");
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

// Reads an animation file: a track for each node that moves, and the vertex animations of meshes, if any.
AnimationSetPtr AnimationSet::loadFromMemory(std::shared_ptr<const std::string> file,
                                             gpu::ManagedContext3D& context,
                                             gpu::HardwareBufferBlockManager& blocks) {
  ByteReader reader(*file);
  const auto mark = reader.read<std::uint32_t>();
  const bool hasVertexAnimations = mark == animation_format::markWithVertices;
  ASSERT(mark == animation_format::mark || hasVertexAnimations);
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
  if (numKeys > 1) set->duration = (numKeys - 1) * interval;
  // The file first contains the headers of all tracks, and then their channels.
  std::vector<std::shared_ptr<AnimTrack>> tracks;
  for (std::size_t i = 0; i < numTracks; ++i) {
    const std::shared_ptr<AnimTrack> track = readTrackHeader(reader);
    track->data = file;  // keys are read from it when they are needed
    track->name_hash = hashes.read<std::uint32_t>();
    track->num_keys = set->num_keys;
    track->sample_interval = interval;
    track->duration = set->duration;
    // `getTrack` finds the track by the hash of its node's name.
    const bool isHashNew = set->track_by_namehash.emplace(track->name_hash, i).second;
    ASSERT(isHashNew);
    tracks.push_back(track);
  }
  for (const auto& track : tracks) track->readChannels(reader);
  if (hasVertexAnimations) readVertexAnimations(reader, tracks, context, blocks);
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
