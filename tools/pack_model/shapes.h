// Simple shapes, from which the models are built.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <pugixml.hpp>
#include <string>
#include <vector>

#include "models/quaternion3d.h"

namespace packing {

using models::Matrix4, models::Quaternion3D, models::Vector3;

struct Vertex {
  Vector3 pos, normal;
  std::array<double, 2> uv{};
  std::array<int, 2> bones{};  // places among the model's bones
  double weight = 1;           // of the first one; the second has the rest
};

struct Triangles {
  std::vector<Vertex> vertices;
  std::vector<std::uint32_t> indices;  // three each, counter-clockwise as seen from outside
};

struct Bone {
  int index = 0;
  Matrix4 tm;  // in the model, in the default pose
};
using Skeleton = std::map<std::string, Bone>;

// The shapes within a FACECHUNK:
//   <box center="0 1 0" size="2 1 1" bevel="0.1" bone="head"/>
//   <rings points="0 0 0, 0 2 0" radii="0:1 0.5:1.2/0.8 1:0"/>
//       rings about a line, each "place:radius" or "place:side/front"; 1.5 is halfway between the second
//       point and the third. Ends are closed.
//   <rings bones="thigh shin foot" tip="0 0 0.2" radii="..."/>
//       a line from bone to bone; the tip lies so far from the last one. Near a bone, vertices hang on it and
//       on the one before.
//   <sheet corner="0 0 0" across="2 0 0" down="0 -1 0" cells="16 8"/>
//       a flat cloth
// All take uv="left top right bottom" in the texture and crease, the angle from which on an edge is sharp;
// boxes and rings also angles="x y z" in degrees and the bone on which they hang. Rings have more: sides, arc
// (180 is half of them), edge (1 is round, less is squarer), front (where the second radius points to), soft
// (how far a joint reaches). The texture's bottom lies at the first ring, its middle in front.
Triangles buildShapes(const pugi::xml_node& chunk, const Skeleton& skeleton);

std::vector<double> numbers(const std::string& text);  // separated by blanks, commas or others
Vector3 vectorOf(const pugi::xml_node& node, const char* attribute, Vector3 otherwise = {});
Quaternion3D rotationOf(const pugi::xml_node& node);  // its ANGLES or angles in degrees: X first, then Y, Z

}  // namespace packing
