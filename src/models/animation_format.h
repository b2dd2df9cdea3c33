// The format of animation files. They contain each node's pose at evenly spaced keys, and the frames of
// meshes whose vertices move.
//
// A file begins with its mark, the number of tracks T and of keys K, and the seconds between two keys. Then
// follow the hashes of the nodes' names, a header for each track, and for each track its channels: position,
// rotation and scale. A channel contains a single value, or else a table of K indices and the values that
// they refer to.
#pragma once

#include <cmath>
#include <cstdint>
#include <string>

#include "runtime/bytes.h"
#include "runtime/log.h"

namespace models::animation_format {

// Marks and codes in the file
constexpr std::uint32_t mark = 0x38AC5AA6, mark_with_vertices = 0x38AC5AA7, vertices_mark = 0x487AAC94,
                        record_mark = 0xB3975AC3, spline_knots = 2;
enum Channel : std::uint8_t {
  POS_CHANNEL_TAG = 1,
  ROT_CHANNEL_TAG = 2,
  SCALE_CHANNEL_TAG = 3,
  CHANNELS_END = 255
};

// Reads a text, which follows its length.
inline std::string readName(runtime::ByteReader& reader) {
  const std::size_t length = reader.read<std::uint8_t>();
  return std::string(reader.take(length));
}

// Reads the seconds between two keys. A single key needs no valid value.
inline double readInterval(runtime::ByteReader& reader, std::uint32_t num_keys) {
  const double interval = reader.read<float>();
  if (num_keys < 2) return interval;
  const bool is_valid = std::isfinite(interval) && interval > 0;
  ASSERT(is_valid, "an animation's keys have no distance");
  return interval;
}

}  // namespace models::animation_format
