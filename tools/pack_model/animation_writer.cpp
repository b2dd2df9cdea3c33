#include "animation_writer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "core/numbers.h"
#include "model_writer.h"
#include "models/animation_format.h"
#include "models/bezier_spline3d.h"

namespace packing {

namespace {

using namespace models;

// Appends a text after its length.
void putText(std::string& bytes, const std::string& text) {
  bytes += static_cast<char>(text.size());
  bytes += text;
}

std::string floats(std::initializer_list<double> values) {
  std::string bytes;
  for (const double value : values) put(bytes, static_cast<float>(value));
  return bytes;
}

// Returns the seconds from one key to the next.
double intervalOf(double duration, int keys) { return keys > 1 ? duration / (keys - 1) : 0; }

struct Knot {
  double time;
  Vector3 value;
};

// Returns the value at a time between the second knot and the third, on a cubic Hermite spline.
Vector3 pointOnCurve(const Knot (&knots)[4], double time) {
  const auto& [previous, begin, end, following] = knots;
  const double span = end.time - begin.time;
  // At each knot, the curve runs parallel to the line between the knots before and after it.
  const Vector3 tangentAtBegin = (end.value - previous.value) * (span / (end.time - previous.time));
  const Vector3 tangentAtEnd = (following.value - begin.value) * (span / (following.time - begin.time));

  BezierFunction3D curve;
  curve.setFromEnds(begin.value, tangentAtBegin, end.value, tangentAtEnd);
  const double t = (time - begin.time) / span;  // 0 at the beginning, 1 at the end
  return curve.getValue(t);
}

// The poses of a node at some moments of a loop
struct Motion {
  struct Moment {
    double at;  // 0 to 1
    Vector3 pos, angles, scale;
  };
  std::vector<Moment> moments;

  // Interpolates between the moments before and after this time.
  Moment interpolated(double time) const {
    const auto count = static_cast<int>(moments.size());
    if (count == 1) return moments.front();
    int next = 0;
    while (next < count && moments[next].at <= time) ++next;

    // Some of these may be in the loop's previous or next repetition.
    const Moment previous = momentInLoop(next - 2);
    const Moment begin = momentInLoop(next - 1);
    const Moment end = momentInLoop(next);
    const Moment following = momentInLoop(next + 1);
    // `part` is a pointer such as &Moment::pos.
    const auto interpolate = [&](Vector3 Moment::*part) {
      const Knot knots[]{{previous.at, previous.*part},
                         {begin.at, begin.*part},
                         {end.at, end.*part},
                         {following.at, following.*part}};
      return pointOnCurve(knots, time);
    };
    return {.at = time,
            .pos = interpolate(&Moment::pos),
            .angles = interpolate(&Moment::angles),
            .scale = interpolate(&Moment::scale)};
  }

 private:
  // Returns a moment by its number. Numbers before the first moment and after the last one lead into the
  // previous and the next repetition of the loop, whose times are below 0 and from 1 on.
  Moment momentInLoop(int number) const {
    const auto count = static_cast<int>(moments.size());
    Moment result = moments[(number + count) % count];
    const double repetition = std::floor(double(number) / count);  // -1 for the previous one, 1 for the next
    result.at += repetition;
    return result;
  }
};

// By node name, in the order of the source
using Motions = std::vector<std::pair<std::string, Motion>>;

// Returns the node's motion. Adds an empty one if it has none.
Motion& motionOf(Motions& motions, const std::string& nodeName) {
  for (auto& [name, motion] : motions) {
    if (name == nodeName) return motion;
  }
  return motions.emplace_back(nodeName, Motion()).second;
}

// Adds each pose to the motions of the nodes that it names.
void readPoses(const pugi::xml_node& animation, Motions& motions) {
  for (const pugi::xml_node pose : animation.children("POSE")) {
    const double at = pose.attribute("AT").as_double();
    for (const pugi::xml_node node : pose.children("NODE")) {
      const std::string name = node.attribute("NAME").value();
      std::vector<Motion::Moment>& moments = motionOf(motions, name).moments;
      const bool isLater = moments.empty() || at > moments.back().at;
      if (at < 0 || at >= 1 || !isLater) {
        throw std::runtime_error("the poses' times must increase from 0 to less than 1");
      }
      moments.push_back({.at = at,
                         .pos = vectorOf(node, "POS"),
                         .angles = vectorOf(node, "ANGLES"),
                         .scale = vectorOf(node, "SCALE", /*otherwise=*/{1, 1, 1})});
    }
  }
}

// Adds the mirror images of other nodes' motions.
void readLikenesses(const pugi::xml_node& animation, Motions& motions) {
  for (const pugi::xml_node like : animation.children("LIKE")) {
    const double shift = like.attribute("SHIFT").as_double();  // as a part of the loop, such as 0.5
    Motion mirrored = motionOf(motions, like.attribute("OTHER").value());  // a copy
    for (auto& [at, pos, angles, scale] : mirrored.moments) {
      at = std::fmod(at + shift, 1);  // without full repetitions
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
    const auto known = std::ranges::find(differentKeys, key);
    const auto index = static_cast<std::uint16_t>(known - differentKeys.begin());
    put(indices, index);
    const bool isNew = known == differentKeys.end();
    if (isNew) {
      differentKeys.push_back(key);
      values += key;
    }
  }

  const bool isConstant = differentKeys.size() <= 1;
  std::string channel;
  channel += static_cast<char>(tag);
  channel += static_cast<char>(!isConstant);  // whether the channel has keys
  if (isConstant) return channel + values;
  channel += indices;
  put(channel, static_cast<std::uint32_t>(values.size()));
  return channel + values;
}

// Packs the scale as a 3x3 matrix. The last number would be -1 for an additional reflection, but negative
// scales already reflect by the matrix.
std::string packScale(Vector3 scale) { return floats({scale.x, 0, 0, 0, scale.y, 0, 0, 0, scale.z, 1}); }

// Packs a node's motion. `placeInModel` is the node's INITTM element, to which the motion is relative. It is
// empty for an additive animation, whose poses are added to those of another one.
std::string packTrack(const Motion& motion, int keys, const pugi::xml_node& placeInModel) {
  const Vector3 initialPosition = vectorOf(placeInModel, "POS");
  const Quaternion3D initialRotation = rotationOf(placeInModel);
  std::vector<std::string> positions, rotations, scales;  // the bytes of each key
  for (int key = 0; key < keys; ++key) {
    const double time = double(key) / keys;  // 0 to 1
    const Motion::Moment pose = motion.interpolated(time);
    const Vector3 position = initialPosition + pose.pos;
    positions.push_back(floats({position.x, position.y, position.z}));
    const Quaternion3D turn = rotationFrom(pose.angles);
    const auto [x, y, z, w] = Quaternion3D::Multiply(initialRotation, turn);  // applies `turn` first
    rotations.push_back(floats({x, y, z, w}));
    scales.push_back(packScale(pose.scale));
  }

  std::string track = packChannel(animation_format::POS_CHANNEL_TAG, positions);
  track += packChannel(animation_format::ROT_CHANNEL_TAG, rotations);
  const std::string unscaled = packScale({1, 1, 1});
  const bool isScaled = std::ranges::any_of(scales, [&](const auto& scale) { return scale != unscaled; });
  if (isScaled) track += packChannel(animation_format::SCALE_CHANNEL_TAG, scales);
  track += static_cast<char>(animation_format::CHANNELS_END);
  return track;
}

// Waves in a cloth, which grow with the distance from where it is held
struct Waves {
  // `node` is such as <WAVES NODE="flag" FROM="0 1 0" ALONG="1 0 0" PUSH="0 0 1" LENGTH="1" HEIGHT="0.1"/>.
  explicit Waves(const pugi::xml_node& node)
      : heldAt(vectorOf(node, "FROM")),
        runDirection(vectorOf(node, "ALONG", {1, 0, 0}).normalized()),
        pushDirection(vectorOf(node, "PUSH", {0, 0, 1})),
        wavelength(node.attribute("LENGTH").as_double(1)),
        height(node.attribute("HEIGHT").as_double(0.1)) {}

  // Returns how far the waves push a point at this distance from where the cloth is held. `time` is 0 to 1.
  double heightAt(double distance, double time) const {
    if (distance <= 0) return 0;
    const double growth = 1 - std::exp(-2 * distance / wavelength);  // 0 where it is held, almost 1 far away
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

// Joins the triangles of all chunks of the mesh.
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

std::string packPositionAndNormal(const Vertex& vertex) {
  const std::string position = floats({vertex.pos.x, vertex.pos.y, vertex.pos.z});
  return position + packNormal(vertex.normal);
}

// Packs a vertex animation. Each vertex contains its place in a frame and in the next one.
std::string packWaves(const pugi::xml_node& node, const ModelSource& model) {
  const std::string name = node.attribute("NODE").value();
  const pugi::xml_node mesh = model.find(name);
  if (!mesh) throw std::runtime_error("there is no mesh " + name);
  const Triangles cloth = allTrianglesOf(mesh, model.skeleton);
  const std::size_t verticesPerFrame = cloth.vertices.size();
  const int frames = node.attribute("FRAMES").as_int(1);
  constexpr std::size_t mostVertices = 65535;  // since indices have 16 bits
  if (frames * verticesPerFrame > mostVertices) {
    throw std::runtime_error("a vertex animation has too many vertices");
  }

  const Waves waves(node);
  std::string vertices, indices;
  for (int frame = 0; frame < frames; ++frame) {
    const double time = double(frame) / frames;  // 0 to 1
    const double timeOfNextFrame = double(frame + 1) / frames;
    for (const Vertex& vertex : cloth.vertices) {
      vertices += packPositionAndNormal(waves.moved(vertex, time));
      vertices += packPositionAndNormal(waves.moved(vertex, timeOfNextFrame));
      vertices += floats({vertex.uv[0], vertex.uv[1]});
    }
    const std::size_t firstVertex = frame * verticesPerFrame;
    for (const std::uint32_t index : cloth.indices) {
      put(indices, static_cast<std::uint16_t>(firstVertex + index));
    }
  }

  const double duration = node.attribute("DURATION").as_double(1);
  std::string record;
  put(record, animation_format::record_mark);
  put(record, frames);
  record += floats({intervalOf(duration, frames)});
  putText(record, name);
  put(record, nameHash(name));
  put(record, static_cast<std::uint32_t>(verticesPerFrame));
  put(record, static_cast<std::uint32_t>(cloth.indices.size()));
  return record + vertices + indices;
}

}  // namespace

// Reads all motions of an animation. The file gets a track for each of them.
static Motions readMotions(const pugi::xml_node& animation) {
  Motions motions;
  readPoses(animation, motions);
  readLikenesses(animation, motions);
  for (const pugi::xml_node node : animation.children("WAVES")) {
    // A node with a vertex animation needs a track, even if it doesn't move otherwise.
    const std::string name = node.attribute("NODE").value();
    std::vector<Motion::Moment>& moments = motionOf(motions, name).moments;
    if (moments.empty()) moments.push_back({.at = 0, .pos = {}, .angles = {}, .scale = {1, 1, 1}});
  }
  return motions;
}

std::string packAnimation(const pugi::xml_document& source, const pugi::xml_document& model) {
  const pugi::xml_node root = source.document_element();
  const ModelSource preparedModel(model);
  const Motions motions = readMotions(root);
  const auto waves = root.children("WAVES");
  const auto numWaves = static_cast<std::uint32_t>(std::distance(waves.begin(), waves.end()));
  const int keys = root.attribute("KEYS").as_int(1);
  const double duration = keys > 1 ? root.attribute("DURATION").as_double(1) : 0;
  const bool isAdditive = root.attribute("ADDITIVE").as_bool();

  constexpr std::uint32_t reserved = 0;
  // The file consists of a table of hashes, the headers of all tracks, and the tracks.
  std::string file, headers, tracks;
  put(file, numWaves > 0 ? animation_format::mark_with_vertices : animation_format::mark);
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

  put(file, animation_format::vertices_mark);
  put(file, numWaves);
  put(file, reserved);
  for (const pugi::xml_node node : waves) file += packWaves(node, preparedModel);
  return file;
}

}  // namespace packing
