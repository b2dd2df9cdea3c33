// Packs models from XML. The text has the elements and attributes of the file itself; whatever nobody writes
// by hand may be left out and is worked out: numbers, offsets, hashes, bounds, bone groups, vertices.
#pragma once

#include <cstdint>
#include <pugixml.hpp>
#include <string>
#include <string_view>

#include "runtime/bytes.h"
#include "shapes.h"

namespace packing {

// <MODEL>
//   <SKINNEDMODEL VERTEXFORMAT="XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0">     or <RIGIDMODEL>
//     <FACECHUNK MATERIALINDEX="0"> shapes, see shapes.h </FACECHUNK>
//     <BONES> <BONE NAME="hips"> <INITTM POS="0 1 0" ANGLES="0 0 90" SCALE="1 1 1"/> </BONE> </BONES>
//     <LINKEDMESHES> <MESH NAME="sword" PARENT="hand"> ... </MESH> </LINKEDMESHES>
//     <SPLINES> <SPLINE NAME="way" KNOTS="0 0 0, 1 1 1"/> </SPLINES>
//   </SKINNEDMODEL>
//   <MATERIALLIST> <MATERIAL NAME="cloth">
//     <MATERIALPROPERTY HASH="DIFFUSE" VEC3VALUE="1 0 0"/>
//     <SAMPLER TYPE="DIFFUSE" FILENAME="cloth.texture"/>
//   </MATERIAL> </MATERIALLIST>
// </MODEL>
// A matrix is MATRIX="12 numbers", column by column. An attribute that is given stands in the file as it is,
// so files can be written that no loader should accept.
std::string packModel(const pugi::xml_document& source);  // throws std::runtime_error

std::uint32_t nameHash(std::string_view name);  // of nodes, in models and animations

// The parts of a source that animations need
struct ModelSource {
  explicit ModelSource(const pugi::xml_document& source);  // numbers the bones, places the nodes
  pugi::xml_node find(const std::string& node) const;

  pugi::xml_document document;
  Skeleton skeleton;
};

// What the packed vertices of a mesh consist of
std::string packVertices(const Triangles& triangles, const std::string& format,
                         const std::vector<int>& boneGroup = {});
std::string packNormal(Vector3 normal);  // into four bytes

// Numbers as the files hold them
using runtime::put;
inline void put(std::string& bytes, Vector3 v) {
  for (const double value : {v.x, v.y, v.z}) put(bytes, static_cast<float>(value));
}

}  // namespace packing
