#include "animation_writer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "core/numbers.h"
#include "model_writer.h"
#include "models/animation.h"

namespace packing {

namespace {

using namespace models;

void putText(std::string& bytes, const std::string& text) { bytes += static_cast<char>(text.size()) + text; }
std::string floats(std::initializer_list<double> values) {
  std::string bytes;
  for (const double value : values) put(bytes, static_cast<float>(value));
  return bytes;
}

double intervalOf(double duration, int keys) { return keys > 1 ? duration / (keys - 1) : 0; }

// The poses of a node at some moments of a loop
struct Motion {
  struct Moment {
    double at;
    Vector3 pos, angles, scale;
  };
  std::vector<Moment> moments;

  Moment place(double at) const {
    const auto count = static_cast<int>(moments.size());
    if (count == 1) return moments.front();
    // Returns a moment by its number. Numbers before the first moment and after the last one lead into the
    // previous and the next repetition of the loop.
    const auto moment = [&](int i) {
      Moment found = moments[(i + count) % count];
      found.at += std::floor(double(i) / count);
      return found;
    };
    int next = 0;
    while (next < count && moments[next].at <= at) ++next;
    const Moment a = moment(next - 2), b = moment(next - 1), c = moment(next), d = moment(next + 1);
    const double span = c.at - b.at, t = (at - b.at) / span;
    const auto curve = [&](Vector3 Moment::*part) {
      const Vector3 leaving = (c.*part - a.*part) * (span / (c.at - a.at)),
                    arriving = (d.*part - b.*part) * (span / (d.at - b.at));
      const double t2 = t * t, t3 = t2 * t;
      return b.*part * (2 * t3 - 3 * t2 + 1) + leaving * (t3 - 2 * t2 + t) + c.*part * (3 * t2 - 2 * t3) +
             arriving * (t3 - t2);
    };
    return {at, curve(&Moment::pos), curve(&Moment::angles), curve(&Moment::scale)};
  }
};

// By node name, in the order of the source
using Motions = std::vector<std::pair<std::string, Motion>>;

Motion& motionOf(Motions& motions, const std::string& name) {
  const auto known = std::ranges::find(motions, name, &Motions::value_type::first);
  return known != motions.end() ? known->second : motions.emplace_back(name, Motion()).second;
}

Motions motionsOf(const pugi::xml_node& animation) {
  Motions motions;
  for (const pugi::xml_node pose : animation.children("POSE")) {
    for (const pugi::xml_node node : pose.children("NODE")) {
      auto& moments = motionOf(motions, node.attribute("NAME").value()).moments;
      const double at = pose.attribute("AT").as_double();
      if (at < 0 || at >= 1 || (!moments.empty() && moments.back().at >= at))
        throw std::runtime_error("the poses' times must increase from 0 to less than 1");
      moments.push_back(
          {at, vectorOf(node, "POS"), vectorOf(node, "ANGLES"), vectorOf(node, "SCALE", {1, 1, 1})});
    }
  }
  for (const pugi::xml_node like : animation.children("LIKE")) {
    Motion mirrored = motionOf(motions, like.attribute("OTHER").value());
    for (auto& [at, pos, angles, scale] : mirrored.moments) {
      at = std::fmod(at + like.attribute("SHIFT").as_double(), 1);
      pos.x = -pos.x;
      angles = {angles.x, -angles.y, -angles.z};
    }
    std::ranges::sort(mirrored.moments, {}, &Motion::Moment::at);
    motionOf(motions, like.attribute("NAME").value()) = mirrored;
  }
  return motions;
}

// Packs one channel of a track. Equal keys share their value, and a channel with only one value is stored as
// a constant.
std::string packChannel(animation_format::Channel tag, const std::vector<std::string>& keys) {
  std::vector<std::string> pool;
  std::string remap, values;
  for (const std::string& key : keys) {
    auto known = std::ranges::find(pool, key);
    if (known == pool.end()) {
      known = pool.insert(pool.end(), key);
      values += key;
    }
    put(remap, static_cast<std::uint16_t>(known - pool.begin()));
  }
  const bool sampled = pool.size() > 1;
  std::string channel{static_cast<char>(tag), static_cast<char>(sampled)};
  if (!sampled) return channel + values;
  channel += remap;
  put(channel, static_cast<std::uint32_t>(values.size()));
  return channel + values;
}

std::string packTrack(const Motion& motion, int keys, const pugi::xml_node& inittm) {
  std::vector<std::string> positions, rotations, scales;
  const Vector3 home = vectorOf(inittm, "POS");
  const Quaternion3D turned = rotationOf(inittm);
  for (int key = 0; key < keys; ++key) {
    const auto [at, pos, angles, scale] = motion.place(double(key) / keys);
    const Quaternion3D turn = Quaternion3D().setFromEuler(core::radians(angles.y), core::radians(angles.z),
                                                          core::radians(angles.x));
    const auto [x, y, z, w] = Quaternion3D::Multiply(turned, turn);
    positions.push_back(floats({home.x + pos.x, home.y + pos.y, home.z + pos.z}));
    rotations.push_back(floats({x, y, z, w}));
    scales.push_back(floats({scale.x, 0, 0, 0, scale.y, 0, 0, 0, scale.z, 1}));
  }
  std::string track = packChannel(animation_format::POS_CHANNEL_TAG, positions) +
                      packChannel(animation_format::ROT_CHANNEL_TAG, rotations);
  if (std::ranges::any_of(scales, [](const auto& scale) {
        return scale != floats({1, 0, 0, 0, 1, 0, 0, 0, 1, 1});
      }))
    track += packChannel(animation_format::SCALE_CHANNEL_TAG, scales);
  return track + static_cast<char>(animation_format::CHANNELS_END);
}

// Waves in a cloth, which grow with the distance from where it is held
struct Waves {
  explicit Waves(const pugi::xml_node& node)
      : from(vectorOf(node, "FROM")),
        along(vectorOf(node, "ALONG", {1, 0, 0}).normalized()),
        push(vectorOf(node, "PUSH", {0, 0, 1})),
        length(node.attribute("LENGTH").as_double(1)),
        height(node.attribute("HEIGHT").as_double(0.1)) {}

  double shift(double distance, double time) const {
    if (distance <= 0) return 0;
    const double grown = 1 - std::exp(-2 * distance / length);
    const double phase = 2 * std::numbers::pi * (distance / length - time);
    return height * grown * (std::sin(phase) + 0.3 * std::sin(2 * phase + 1));
  }
  Vertex move(const Vertex& vertex, double time) const {
    constexpr double step = 1e-4;
    const double distance = DotProduct(vertex.pos - from, along), moved = shift(distance, time);
    const double slope = (shift(distance + step, time) - moved) / step;
    Vertex result = vertex;
    result.pos = vertex.pos + push * moved;
    result.normal = (vertex.normal - along * (slope * DotProduct(vertex.normal, push))).normalized();
    return result;
  }

  Vector3 from, along, push;
  double length, height;
};

std::string packWaves(const pugi::xml_node& node, const ModelSource& model) {
  const std::string name = node.attribute("NODE").value();
  const pugi::xml_node mesh = model.find(name);
  if (!mesh) throw std::runtime_error("there is no mesh " + name);
  Triangles all;
  for (const pugi::xml_node chunk : mesh.children("FACECHUNK")) {
    const Triangles part = buildShapes(chunk, model.skeleton);
    for (const std::uint32_t index : part.indices)
      all.indices.push_back(index + static_cast<std::uint32_t>(all.vertices.size()));
    all.vertices.insert(all.vertices.end(), part.vertices.begin(), part.vertices.end());
  }
  const int frames = node.attribute("FRAMES").as_int(1);
  if (frames * all.vertices.size() > 65535)
    throw std::runtime_error("a vertex animation has too many vertices");
  const Waves waves(node);
  std::string vertices, indices;
  for (int frame = 0; frame < frames; ++frame) {
    for (const Vertex& vertex : all.vertices) {
      const Vertex here = waves.move(vertex, double(frame) / frames),
                   next = waves.move(vertex, double(frame + 1) / frames);
      vertices += floats({here.pos.x, here.pos.y, here.pos.z}) + packNormal(here.normal) +
                  floats({next.pos.x, next.pos.y, next.pos.z}) + packNormal(next.normal) +
                  floats({vertex.uv[0], vertex.uv[1]});
    }
    for (const std::uint32_t index : all.indices)
      put(indices, static_cast<std::uint16_t>(index + frame * all.vertices.size()));
  }
  std::string record;
  put(record, animation_format::recordMark);
  put(record, frames);
  record += floats({intervalOf(node.attribute("DURATION").as_double(1), frames)});
  putText(record, name);
  put(record, nameHash(name));
  put(record, static_cast<std::uint32_t>(all.vertices.size()));
  put(record, static_cast<std::uint32_t>(all.indices.size()));
  return record + vertices + indices;
}

}  // namespace

std::string packAnimation(const pugi::xml_document& source, const pugi::xml_document& model) {
  const pugi::xml_node root = source.document_element();
  const ModelSource prepared(model);
  Motions motions = motionsOf(root);
  const auto waves = root.children("WAVES");
  for (const pugi::xml_node node : waves) {
    // A node with a vertex animation needs a track, even if it doesn't move otherwise.
    auto& moments = motionOf(motions, node.attribute("NODE").value()).moments;
    if (moments.empty()) moments.push_back({0, {}, {}, {1, 1, 1}});
  }
  const int keys = root.attribute("KEYS").as_int(1);
  const double duration = keys > 1 ? root.attribute("DURATION").as_double(1) : 0;
  const auto numWaves = static_cast<std::uint32_t>(std::distance(waves.begin(), waves.end()));
  std::string file, headers, tracks;
  put(file, numWaves ? animation_format::markWithVertices : animation_format::mark);
  put(file, std::uint32_t{});
  put(file, static_cast<std::uint32_t>(motions.size()));
  put(file, static_cast<std::uint32_t>(keys));
  file += floats({intervalOf(duration, keys), duration});
  for (const auto& [name, motion] : motions) {
    const pugi::xml_node node = prepared.find(name);
    if (!node || motion.moments.empty()) throw std::runtime_error("the model has no node " + name);
    put(file, nameHash(name));
    putText(headers, name);
    put(headers, std::uint64_t{});
    tracks += packTrack(motion, keys,
                        root.attribute("ADDITIVE").as_bool() ? pugi::xml_node() : node.child("INITTM"));
  }
  put(file, std::uint32_t{});
  file += headers + tracks;
  if (!numWaves) return file;
  put(file, animation_format::verticesMark);
  put(file, numWaves);
  put(file, std::uint32_t{});
  for (const pugi::xml_node node : waves) file += packWaves(node, prepared);
  return file;
}

}  // namespace packing
