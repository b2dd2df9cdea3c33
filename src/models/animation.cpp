#include "models/animation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "gpu/managed_context.h"
#include "runtime/log.h"

namespace models {

namespace {

using runtime::ByteReader;

constexpr std::size_t posSize = 12, rotSize = 16, scaleSize = 40;

Vector3 readPos(ByteReader reader) {
  const double x = reader.read<float>(), y = reader.read<float>(), z = reader.read<float>();
  return {x, y, z};
}

Quaternion3D readRot(ByteReader reader) {
  const Vector3 axis = readPos(reader);
  reader.take(posSize);
  return {axis.x, axis.y, axis.z, reader.read<float>()};
}

double readScale(ByteReader reader, Matrix4& scale) {
  for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) scale.column_major[i] = reader.read<float>();
  return reader.read<float>();
}

std::string readName(ByteReader& reader) { return std::string(reader.take(reader.read<std::uint8_t>())); }

double readInterval(ByteReader& reader, std::uint32_t keys) {
  const double interval = reader.read<float>();
  ASSERT(keys < 2 || (std::isfinite(interval) && interval > 0), "an animation's keys have no distance");
  return interval;
}

}  // namespace

// Vertices

VertexAnimation3D::VertexAnimation3D(ByteReader& file, gpu::ManagedContext3D& context,
                                     gpu::HardwareBufferBlockManager& blocks) {
  ASSERT(file.read<std::uint32_t>() == animation_format::recordMark);
  num_frames = file.read<std::uint32_t>();
  frame_interval = readInterval(file, num_frames);
  duration = num_frames > 1 ? (num_frames - 1) * frame_interval : 0;
  node_name = readName(file);
  node_name_hash = file.read<std::uint32_t>();
  num_verts_per_frame = file.read<std::uint32_t>();
  num_indices_per_frame = file.read<std::uint32_t>();

  const std::uint64_t numVertices = std::uint64_t{num_verts_per_frame} * num_frames,
                      numIndices = std::uint64_t{num_indices_per_frame} * num_frames;
  ASSERT(num_frames > 0 && numVertices <= 65535 && numIndices < 0xF0000,
         "a vertex animation has too many vertices or no frames");
  const std::string_view vertices = file.take(VERTEX_SIZE * numVertices), indices = file.take(2 * numIndices);
  for (ByteReader reader(indices); reader.left() > 0;) {
    ASSERT(reader.read<std::uint16_t>() < numVertices, "an index has no vertex");
  }
  vbuff = std::make_shared<gpu::ManagedVertexBuffer>(
      context, gpu::KnownVertexDeclarations::XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0, numVertices, false);
  vbuff->fillup(0, std::as_bytes(std::span(vertices)));
  if (numIndices == 0) return;
  iblock = blocks.AllocateStaticIndexBufferBlock(numIndices, nullptr, numIndices);
  std::ranges::copy(std::as_bytes(std::span(indices)), iblock->lock().begin());
}

void VertexAnimation3D::update(const core::SampleLocationInfo& loc) {
  src_factor = loc.reverse ? loc.factor : 1 - loc.factor;
  dest_factor = 1 - src_factor;
  frame_offset_index = std::size_t{num_indices_per_frame} * (loc.reverse ? loc.end_key : loc.start_key);
}

// A track

void AnimTrack::readChannels(ByteReader& reader) {
  for (;;) {
    const auto tag = reader.read<std::uint8_t>();
    if (tag == animation_format::CHANNELS_END) return;
    ASSERT(tag >= animation_format::POS_CHANNEL_TAG && tag <= animation_format::SCALE_CHANNEL_TAG,
           ("unknown animation channel found: " + std::to_string(tag)).c_str());
    const bool isPos = tag == animation_format::POS_CHANNEL_TAG,
               isRot = tag == animation_format::ROT_CHANNEL_TAG;
    Channel& channel = isPos ? pos_chan : isRot ? rot_chan : scale_chan;
    const std::size_t size = isPos ? posSize : isRot ? rotSize : scaleSize;
    channel = {};
    if (reader.read<std::uint8_t>() & 1) {
      const auto place = [&] { return data->size() - reader.left(); };
      channel.remap = place();
      ByteReader remap(reader.take(2 * static_cast<std::size_t>(num_keys)));
      const std::size_t length = reader.read<std::uint32_t>();
      channel.pool = place();
      reader.take(length);
      while (remap.left() > 0) {
        ASSERT(remap.read<std::uint16_t>() < length / size, "a key lies beyond its track's values");
      }
    } else {
      const ByteReader value(reader.take(size));
      if (isPos) alt_pos_chan = readPos(value);
      if (isRot) alt_rot_chan = readRot(value);
      if (!isPos && !isRot) alt_scale_chan_dsign = readScale(value, alt_scale_chan_mat);
    }
  }
}

std::string_view AnimTrack::entry(const Channel& channel, int key, std::size_t size) const {
  const std::string_view bytes = *data;
  const auto place =
      ByteReader(bytes.substr(channel.remap + 2 * static_cast<std::size_t>(key))).read<std::uint16_t>();
  return bytes.substr(channel.pool + place * size, size);
}

void AnimTrack::getKey(int key, EvaluatedControllerData& output) const {
  ASSERT(key >= 0 && key < num_keys);
  if (output.in_pos) {
    *output.in_pos = pos_chan.pool ? readPos(ByteReader(entry(pos_chan, key, posSize))) : alt_pos_chan;
  }
  if (output.in_rot) {
    *output.in_rot = rot_chan.pool ? readRot(ByteReader(entry(rot_chan, key, rotSize))) : alt_rot_chan;
  }
  if (output.in_scale) {
    double dsign = alt_scale_chan_dsign;
    *output.in_scale = alt_scale_chan_mat;
    if (scale_chan.pool) dsign = readScale(ByteReader(entry(scale_chan, key, scaleSize)), *output.in_scale);
    if (output.in_scale_dsign) *output.in_scale_dsign = dsign;
  }
}

void AnimTrack::blend(int start_key, int end_key, double factor, EvaluatedControllerData& output) const {
  getKey(start_key, output);
  Vector3 pos;
  Quaternion3D rot;
  Matrix4 scale;
  double dsign = 1;
  // Few tracks contain more than one scale. For all others, the scale isn't interpolated, which saves time.
  const bool scales = output.in_scale && scale_chan.pool;
  EvaluatedControllerData end{output.in_pos ? &pos : nullptr, output.in_rot ? &rot : nullptr,
                              scales ? &scale : nullptr, &dsign};
  getKey(end_key, end);
  if (output.in_pos) *output.in_pos = Lerp(*output.in_pos, pos, factor);
  if (output.in_rot) *output.in_rot = Quaternion3D::Slerp(*output.in_rot, rot, factor);
  if (!scales) return;
  *output.in_scale = Matrix4::Lerp3x3(*output.in_scale, scale, factor);
  if (!output.in_scale_dsign) return;
  *output.in_scale_dsign = Matrix4::LerpScalingMatrixDeterminantSign(*output.in_scale_dsign, dsign, factor);
}

void AnimTrack::eval(double t, EvaluatedControllerData& output) const {
  if (num_keys == 1) return getKey(0, output);
  const double place = (num_keys - 1) * std::clamp(t / duration, 0., 0.999999);
  const int key = static_cast<int>(place);
  blend(key, key + 1, place - key, output);
}

// A file

AnimationSetPtr AnimationSet::loadFromMemory(std::shared_ptr<const std::string> file,
                                             gpu::ManagedContext3D& context,
                                             gpu::HardwareBufferBlockManager& blocks) {
  ByteReader reader(*file);
  const auto mark = reader.read<std::uint32_t>();
  ASSERT(mark == animation_format::mark || mark == animation_format::markWithVertices);
  reader.read<std::uint32_t>();
  const std::size_t numTracks = reader.read<std::uint32_t>();
  const auto numKeys = reader.read<std::uint32_t>();
  ASSERT(numKeys > 0 && numKeys <= std::numeric_limits<std::int32_t>::max(), "an animation has no keys");
  const double interval = readInterval(reader, numKeys);
  reader.read<float>();  // skips the duration, which follows from the other values
  ByteReader hashes(reader.take(4 * numTracks));
  reader.read<std::uint32_t>();

  const auto set = std::make_shared<AnimationSet>();
  set->num_keys = static_cast<int>(numKeys);
  set->duration = numKeys > 1 ? (numKeys - 1) * interval : 0;
  std::vector<std::shared_ptr<AnimTrack>> tracks;
  for (std::size_t i = 0; i < numTracks; ++i) {
    const auto track = std::make_shared<AnimTrack>();
    track->data = file;
    track->node_name = readName(reader);
    reader.read<std::uint32_t>();
    track->flags = reader.read<std::uint32_t>();
    ASSERT(!(track->flags & animation_format::splineKnots), "spline knot animation loading not implemented");
    track->name_hash = hashes.read<std::uint32_t>();
    track->num_keys = set->num_keys;
    track->sample_interval = interval;
    track->duration = set->duration;
    ASSERT(set->track_by_namehash.emplace(track->name_hash, i).second);
    tracks.push_back(track);
  }
  for (const auto& track : tracks) track->readChannels(reader);
  if (mark == animation_format::markWithVertices) {
    ASSERT(reader.read<std::uint32_t>() == animation_format::verticesMark);
    const auto numRecords = reader.read<std::uint32_t>();
    reader.read<std::uint32_t>();
    for (std::uint32_t i = 0; i < numRecords; ++i) {
      const auto vanim = std::make_shared<const VertexAnimation3D>(reader, context, blocks);
      const auto track = set->track_by_namehash.find(vanim->node_name_hash);
      ASSERT(track != set->track_by_namehash.end(), ("cannot find node " + vanim->node_name).c_str());
      tracks[track->second]->vanim = vanim;
    }
  }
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
  const core::SampleLocationInfo place = findSampleLocationRegardlessState(t, playback_type);
  track_->blend(place.start_key, place.end_key, place.factor, value);
  return true;
}

}  // namespace models
