// Packs models from XML. The text has the elements and attributes of the file itself. Those that are tedious
// to write can be left out and are computed: counts, offsets, hashes, bounds, bone groups, vertices.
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
// A matrix is MATRIX="12 numbers", column by column. Attributes that are given are written unchanged, so that
// tests can make files that loaders must reject.
std::string packModel(const pugi::xml_document& source);  // throws std::runtime_error

std::uint32_t nameHash(std::string_view name);  // the hash by which models and animations refer to a node

// The parts of a source that animations need
struct ModelSource {
  explicit ModelSource(const pugi::xml_document& source);  // computes each bone's index and transform
  pugi::xml_node find(const std::string& node) const;

  pugi::xml_document document;
  Skeleton skeleton;
};

// Packs the vertices of a mesh in a vertex format.
std::string packVertices(const Triangles& triangles, const std::string& format,
                         const std::vector<int>& boneGroup = {});
std::string packNormal(Vector3 normal);  // into four bytes

// Appends numbers in the binary form of the files.
using runtime::put;
inline void put(std::string& bytes, Vector3 v) {
  for (const double value : {v.x, v.y, v.z}) put(bytes, static_cast<float>(value));
}

}  // namespace packing
