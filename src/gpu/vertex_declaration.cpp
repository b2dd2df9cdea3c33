/*
 * Gives names to semantics and declarations, for messages, and finds the predefined declarations
 * by name. The tables of names are indexed by the values of the enums, so both must have the same
 * order. The search returns pointers to constants that exist as long as the program runs, so
 * nobody has to free them.
 */
#include "gpu/vertex_declaration.h"

#include <utility>

#include "runtime/lists.h"

namespace gpu {

std::string_view nameOf(VertexAttributeSemantic semantic) {
  constexpr std::string_view names[]{"POSITION",  "NORMAL",    "DIFFUSE",       "SPECULAR",    "TEXCOORD0",
                                     "TEXCOORD1", "TEXCOORD2", "TEXCOORD3",     "TEXCOORD4",   "TEXCOORD5",
                                     "TEXCOORD6", "TEXCOORD7", "BLENDINDICES0", "BLENDWEIGHT", "TANGENTH",
                                     "NORMALQ",   "NORMALQ2",  "POSITION2",     "XYZRHW"};
  // A semantic appended after XYZRHW needs a name at the end of the table, and must then be the
  // one given here.
  static_assert(runtime::goesUpTo(names, VertexAttributeSemantic::XYZRHW));
  return names[static_cast<std::size_t>(semantic)];
}

// Returns a text such as "VertexDeclaration: float3 POSITION (0); bytes4 DIFFUSE (3)".
std::string VertexDeclaration::toString() const {
  constexpr const char* types[]{"bytes4", "float1", "float2", "float3", "float4"};
  static_assert(runtime::goesUpTo(types, VertexAttributeType::FLOAT4));
  std::string text = "VertexDeclaration: ";
  for (const auto& [semantic, type, offset] : elements()) {
    // Only the first element can have offset 0, because each type takes at least one word.
    const bool isFirst = offset == 0;
    if (!isFirst) text += "; ";
    const std::string typeName = types[static_cast<std::size_t>(type)];
    const std::string semanticName(nameOf(semantic));
    text += typeName + " " + semanticName + " (" + std::to_string(offset) + ")";
  }
  return text;
}

const VertexDeclaration* KnownVertexDeclarations::find(std::string_view name) {
  // A declaration can be found only if it is listed here, which XYZRHW_DIFFUSE_SPECULAR_TEX2
  // isn't. The text must match as a whole, including upper case.
  static constexpr std::pair<std::string_view, const VertexDeclaration*> registry[]{
      {"XYZ_DIFFUSE", &XYZ_DIFFUSE},
      {"XYZRHW_DIFFUSE", &XYZRHW_DIFFUSE},
      {"XYZ_NORMAL_TEX1", &XYZ_NORMAL_TEX1},
      {"XYZ_NORMAL_TEX1_TANGENTH", &XYZ_NORMAL_TEX1_TANGENTH},
      {"XYZRHW_DIFFUSE_TEX1", &XYZRHW_DIFFUSE_TEX1},
      {"XYZRHW_DIFFUSE_TEX2", &XYZRHW_DIFFUSE_TEX2},
      {"XYZ_NORMALQ_XYZ2_NORMALQ2", &XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0},  // shorter in model files
      {"XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0", &XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0},
      {"XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0_TANGENTH",
       &XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0_TANGENTH}};
  for (const auto& [known, declaration] : registry) {
    if (known == name) return declaration;
  }
  return nullptr;
}

}  // namespace gpu
