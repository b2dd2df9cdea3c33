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

// Returns the seconds from one key to the next.
double intervalOf(double duration, int keys) { return keys > 1 ? duration / (keys - 1) : 0; }

// The poses of a node at some moments of a loop
struct Motion {
  struct Moment {
    double at;  // 0 to 1
    Vector3 pos, angles, scale;
  };
  std::vector<Moment> moments;

  // Interpolates between the moments before and after this time, along a cubic Hermite spline.
  Moment interpolated(double time) const {
    const auto count = static_cast<int>(moments.size());
    if (count == 1) return moments.front();
    int next = 0;
    while (next < count && moments[next].at <= time) ++next;
    // Some of these may be in the loop's previous or next repetition.
    const Moment previous = momentInLoop(next - 2), begin = momentInLoop(next - 1), end = momentInLoop(next),
                 following = momentInLoop(next + 1);
    const double span = end.at - begin.at, t = (time - begin.at) / span;
    const auto curve = [&](Vector3 Moment::*part) {
      const Vector3 tangentAtBegin = (end.*part - previous.*part) * (span / (end.at - previous.at)),
                    tangentAtEnd = (following.*part - begin.*part) * (span / (following.at - begin.at));
      const double t2 = t * t, t3 = t2 * t;
      return begin.*part * (2 * t3 - 3 * t2 + 1) + tangentAtBegin * (t3 - 2 * t2 + t) +
             end.*part * (3 * t2 - 2 * t3) + tangentAtEnd * (t3 - t2);
    };
    return {time, curve(&Moment::pos), curve(&Moment::angles), curve(&Moment::scale)};
  }

 private:
  // Returns a moment by its number. Numbers before the first moment and after the last one lead into the
  // previous and the next repetition of the loop, whose times are below 0 and from 1 on.
  Moment momentInLoop(int number) const {
    const auto count = static_cast<int>(moments.size());
    Moment result = moments[(number + count) % count];
    result.at += std::floor(double(number) / count);
    return result;
  }
};

// By node name, in the order of the source
using Motions = std::vector<std::pair<std::string, Motion>>;

// Adds an empty motion if the node has none.
Motion& motionOf(Motions& motions, const std::string& name) {
  const auto known = std::ranges::find(motions, name, &Motions::value_type::first);
  return known != motions.end() ? known->second : motions.emplace_back(name, Motion()).second;
}

void readPoses(const pugi::xml_node& animation, Motions& motions) {
  for (const pugi::xml_node pose : animation.children("POSE")) {
    for (const pugi::xml_node node : pose.children("NODE")) {
      std::vector<Motion::Moment>& moments = motionOf(motions, node.attribute("NAME").value()).moments;
      const double at = pose.attribute("AT").as_double();
      const bool isLater = moments.empty() || at > moments.back().at;
      if (at < 0 || at >= 1 || !isLater)
        throw std::runtime_error("the poses' times must increase from 0 to less than 1");
      moments.push_back(
          {at, vectorOf(node, "POS"), vectorOf(node, "ANGLES"), vectorOf(node, "SCALE", {1, 1, 1})});
    }
  }
}

// Adds the mirror images of other nodes' motions.
void readLikenesses(const pugi::xml_node& animation, Motions& motions) {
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
}

// Packs one channel of a track. Equal keys share their value, and a single value is stored as a constant.
std::string packChannel(animation_format::Channel tag, const std::vector<std::string>& keys) {
  std::vector<std::string> differentKeys;
  std::string indices, values;
  for (const std::string& key : keys) {
    auto known = std::ranges::find(differentKeys, key);
    if (known == differentKeys.end()) {
      known = differentKeys.insert(differentKeys.end(), key);
      values += key;
    }
    put(indices, static_cast<std::uint16_t>(known - differentKeys.begin()));
  }
  const bool isConstant = differentKeys.size() <= 1;
  std::string channel{static_cast<char>(tag), static_cast<char>(!isConstant)};
  if (isConstant) return channel + values;
  channel += indices;
  put(channel, static_cast<std::uint32_t>(values.size()));
  return channel + values;
}

// Packs a node's motion, relative to its place in the model: an INITTM element, or empty if it is additive.
std::string packTrack(const Motion& motion, int keys, const pugi::xml_node& placeInModel) {
  const Vector3 initialPosition = vectorOf(placeInModel, "POS");
  const Quaternion3D initialRotation = rotationOf(placeInModel);
  // A 3x3 matrix, and -1 for an additional reflection or 1. Negative scales already reflect by the matrix.
  const auto packScale = [](Vector3 v) { return floats({v.x, 0, 0, 0, v.y, 0, 0, 0, v.z, 1}); };
  std::vector<std::string> positions, rotations, scales;
  for (int key = 0; key < keys; ++key) {
    const auto [at, pos, angles, scale] = motion.interpolated(double(key) / keys);
    const Quaternion3D turn = rotationFrom(angles);
    const auto [x, y, z, w] = Quaternion3D::Multiply(initialRotation, turn);
    positions.push_back(
        floats({initialPosition.x + pos.x, initialPosition.y + pos.y, initialPosition.z + pos.z}));
    rotations.push_back(floats({x, y, z, w}));
    scales.push_back(packScale(scale));
  }
  std::string track = packChannel(animation_format::POS_CHANNEL_TAG, positions) +
                      packChannel(animation_format::ROT_CHANNEL_TAG, rotations);
  const std::string unscaled = packScale({1, 1, 1});
  const bool isScaled = std::ranges::any_of(scales, [&](const auto& scale) { return scale != unscaled; });
  if (isScaled) track += packChannel(animation_format::SCALE_CHANNEL_TAG, scales);
  return track + static_cast<char>(animation_format::CHANNELS_END);
}

// Waves in a cloth, which grow with the distance from where it is held
struct Waves {
  explicit Waves(const pugi::xml_node& node)
      : heldAt(vectorOf(node, "FROM")),
        runDirection(vectorOf(node, "ALONG", {1, 0, 0}).normalized()),
        pushDirection(vectorOf(node, "PUSH", {0, 0, 1})),
        wavelength(node.attribute("LENGTH").as_double(1)),
        height(node.attribute("HEIGHT").as_double(0.1)) {}

  // Returns how far the waves push a point at this distance from where the cloth is held. `time` is 0 to 1.
  double heightAt(double distance, double time) const {
    if (distance <= 0) return 0;
    const double growth = 1 - std::exp(-2 * distance / wavelength);
    const double phase = 2 * std::numbers::pi * (distance / wavelength - time);
    const double irregularity = 0.3 * std::sin(2 * phase + 1);
    return height * growth * (std::sin(phase) + irregularity);
  }

  // Returns the vertex of a flat cloth as the waves move it: they run along the cloth, and push it sideways.
  Vertex moved(const Vertex& vertex, double time) const {
    const double distance = DotProduct(vertex.pos - heldAt, runDirection);
    const double waveHeight = heightAt(distance, time);
    constexpr double step = 1e-4;
    const double slope = (heightAt(distance + step, time) - waveHeight) / step;
    Vertex result = vertex;
    result.pos = vertex.pos + pushDirection * waveHeight;
    // The normal leans back where the wave rises.
    const double lean = slope * DotProduct(vertex.normal, pushDirection);
    result.normal = (vertex.normal - runDirection * lean).normalized();
    return result;
  }

  Vector3 heldAt, runDirection, pushDirection;
  double wavelength, height;
};

Triangles allTrianglesOf(const pugi::xml_node& mesh, const Skeleton& skeleton) {
  Triangles all;
  for (const pugi::xml_node chunk : mesh.children("FACECHUNK")) {
    const Triangles part = buildShapes(chunk, skeleton);
    const auto first = static_cast<std::uint32_t>(all.vertices.size());
    for (const std::uint32_t index : part.indices) all.indices.push_back(first + index);
    all.vertices.insert(all.vertices.end(), part.vertices.begin(), part.vertices.end());
  }
  return all;
}

// Packs a vertex animation. Each vertex contains its place in a frame and in the next one.
std::string packWaves(const pugi::xml_node& node, const ModelSource& model) {
  const std::string name = node.attribute("NODE").value();
  const pugi::xml_node mesh = model.find(name);
  if (!mesh) throw std::runtime_error("there is no mesh " + name);
  const Triangles cloth = allTrianglesOf(mesh, model.skeleton);
  const int frames = node.attribute("FRAMES").as_int(1);
  constexpr std::size_t mostVertices = 65535;  // since indices have 16 bits
  if (frames * cloth.vertices.size() > mostVertices)
    throw std::runtime_error("a vertex animation has too many vertices");

  const Waves waves(node);
  std::string vertices, indices;
  for (int frame = 0; frame < frames; ++frame) {
    for (const Vertex& vertex : cloth.vertices) {
      const Vertex now = waves.moved(vertex, double(frame) / frames),
                   next = waves.moved(vertex, double(frame + 1) / frames);
      vertices += floats({now.pos.x, now.pos.y, now.pos.z}) + packNormal(now.normal) +
                  floats({next.pos.x, next.pos.y, next.pos.z}) + packNormal(next.normal) +
                  floats({vertex.uv[0], vertex.uv[1]});
    }
    const std::size_t firstVertex = frame * cloth.vertices.size();
    for (const std::uint32_t index : cloth.indices)
      put(indices, static_cast<std::uint16_t>(firstVertex + index));
  }

  std::string record;
  put(record, animation_format::recordMark);
  put(record, frames);
  record += floats({intervalOf(node.attribute("DURATION").as_double(1), frames)});
  putText(record, name);
  put(record, nameHash(name));
  put(record, static_cast<std::uint32_t>(cloth.vertices.size()));
  put(record, static_cast<std::uint32_t>(cloth.indices.size()));
  return record + vertices + indices;
}

}  // namespace

std::string packAnimation(const pugi::xml_document& source, const pugi::xml_document& model) {
  const pugi::xml_node root = source.document_element();
  const ModelSource preparedModel(model);
  Motions motions;
  readPoses(root, motions);
  readLikenesses(root, motions);
  const auto waves = root.children("WAVES");
  for (const pugi::xml_node node : waves) {
    // A node with a vertex animation needs a track, even if it doesn't move otherwise.
    std::vector<Motion::Moment>& moments = motionOf(motions, node.attribute("NODE").value()).moments;
    if (moments.empty()) moments.push_back({.at = 0, .pos = {}, .angles = {}, .scale = {1, 1, 1}});
  }
  const int keys = root.attribute("KEYS").as_int(1);
  const double duration = keys > 1 ? root.attribute("DURATION").as_double(1) : 0;
  const bool isAdditive = root.attribute("ADDITIVE").as_bool();
  const auto numWaves = static_cast<std::uint32_t>(std::distance(waves.begin(), waves.end()));

  constexpr std::uint32_t reserved = 0;
  // The file consists of a table of hashes, the headers of all tracks, and the tracks.
  std::string file, headers, tracks;
  put(file, numWaves ? animation_format::markWithVertices : animation_format::mark);
  put(file, reserved);
  put(file, static_cast<std::uint32_t>(motions.size()));
  put(file, static_cast<std::uint32_t>(keys));
  file += floats({intervalOf(duration, keys), duration});
  for (const auto& [name, motion] : motions) {
    const pugi::xml_node node = preparedModel.find(name);
    const bool hasPoses = !motion.moments.empty();  // other nodes may mirror a node that has none
    if (!node || !hasPoses) throw std::runtime_error("the model has no node " + name);
    put(file, nameHash(name));
    putText(headers, name);
    put(headers, std::uint64_t{reserved});
    // An additive animation is played on top of others, which already put the node in its place.
    const pugi::xml_node placeInModel = isAdditive ? pugi::xml_node() : node.child("INITTM");
    tracks += packTrack(motion, keys, placeInModel);
  }
  put(file, reserved);
  file += headers + tracks;
  if (numWaves == 0) return file;

  put(file, animation_format::verticesMark);
  put(file, numWaves);
  put(file, reserved);
  for (const pugi::xml_node node : waves) file += packWaves(node, preparedModel);
  return file;
}

}  // namespace packing
