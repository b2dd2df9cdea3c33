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
  std::array<int, 2> bones{};  // indices in the model's list of bones
  double weight = 1;           // influence of the first bone; the second one has the rest
};

struct Triangles {
  std::vector<Vertex> vertices;
  std::vector<std::uint32_t> indices;  // three for each triangle, counter-clockwise as seen from outside
};

struct Bone {
  int index = 0;
  Matrix4 tm;  // position and rotation in the model, in the default pose
};
using Skeleton = std::map<std::string, Bone>;

// The shapes within a FACECHUNK:
//   <box center="0 1 0" size="2 1 1" bevel="0.1" bone="head"/>
//   <rings points="0 0 0, 0 2 0" radii="0:1 0.5:1.2/0.8 1:0"/>
//       rings around a line, each "place:radius" or "place:side/front". The place 1.5 is halfway between the
//       second point and the third. The ends are closed.
//   <rings bones="thigh shin foot" tip="0 0 0.2" radii="..."/>
//       a line from bone to bone, which continues from the last one by `tip`. Near a bone, vertices follow
//       both this bone and the previous one.
//   <sheet corner="0 0 0" across="2 0 0" down="0 -1 0" cells="16 8"/>
//       a flat cloth
// All have uv="left top right bottom", their part of the texture, and crease, the angle from which an edge is
// sharp. Boxes and rings also have angles="x y z" in degrees and the bone that they follow. Rings have more:
// sides, arc (180 is half a ring), edge (1 is round, less is squarer), front (the direction of the second
// radius), soft (how far a joint reaches). The texture's bottom is at the first ring, its middle in front.
Triangles buildShapes(const pugi::xml_node& chunk, const Skeleton& skeleton);

std::vector<double> numbers(const std::string& text);  // separated by blanks, commas or anything else
Vector3 vectorOf(const pugi::xml_node& node, const char* attribute, Vector3 otherwise = {});
Quaternion3D rotationOf(const pugi::xml_node& node);  // from ANGLES or angles
Quaternion3D rotationFrom(Vector3 degrees);           // about X first, then Y, then Z

}  // namespace packing
