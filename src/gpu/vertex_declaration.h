// Describes the vertices of a buffer, attribute by attribute.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace gpu {

// The values are indices into the table of `nameOf`, so a new or moved semantic must be changed
// there too.
enum class VertexAttributeSemantic : std::uint8_t {
  POSITION,
  NORMAL,
  DIFFUSE,
  SPECULAR,
  TEXCOORD0,
  TEXCOORD1,
  TEXCOORD2,
  TEXCOORD3,
  TEXCOORD4,
  TEXCOORD5,
  TEXCOORD6,
  TEXCOORD7,
  BLENDINDICES0,
  BLENDWEIGHT,
  TANGENTH,
  NORMALQ,
  NORMALQ2,
  POSITION2,
  XYZRHW
};
std::string_view nameOf(VertexAttributeSemantic semantic);

// The values of FLOAT1 to FLOAT4 are their numbers of floats, which `VertexArray` passes to
// OpenGL. BYTES4 is 0 and is handled separately there.
enum class VertexAttributeType : std::uint8_t { BYTES4, FLOAT1, FLOAT2, FLOAT3, FLOAT4 };

// Created by a chain of calls, such as VertexDeclaration().FLOAT3(POSITION).BYTES4(DIFFUSE)
class VertexDeclaration {
 public:
  using Semantic = VertexAttributeSemantic;
  using Type = VertexAttributeType;
  struct Element {
    Semantic semantic;
    Type type;
    std::uint8_t offset;  // in words of 32 bits
    bool operator==(const Element&) const = default;
  };

  // Each of these functions returns a longer copy and leaves this declaration as it was, so
  // several declarations can extend the same one. The last argument is the size in words: four
  // bytes fill one, like a single float.
  constexpr VertexDeclaration BYTES4(Semantic semantic) const { return with(semantic, Type::BYTES4, 1); }
  constexpr VertexDeclaration FLOAT1(Semantic semantic) const { return with(semantic, Type::FLOAT1, 1); }
  constexpr VertexDeclaration FLOAT2(Semantic semantic) const { return with(semantic, Type::FLOAT2, 2); }
  constexpr VertexDeclaration FLOAT3(Semantic semantic) const { return with(semantic, Type::FLOAT3, 3); }
  constexpr VertexDeclaration FLOAT4(Semantic semantic) const { return with(semantic, Type::FLOAT4, 4); }

  // Contains only the elements in use. The span points into this declaration and must not outlive
  // it.
  constexpr std::span<const Element> elements() const { return {elements_.data(), count_}; }
  // If a semantic occurs twice, the first one is found. The pointer is valid only as long as this
  // declaration.
  constexpr const Element* find(Semantic semantic) const {
    for (const Element& element : elements()) {
      if (element.semantic == semantic) return &element;
    }
    return nullptr;
  }
  constexpr bool hasTangentSpace() const { return find(Semantic::TANGENTH); }
  constexpr bool hasSecondTexChannel() const { return find(Semantic::TEXCOORD1); }
  constexpr bool hasSecondPosChannel() const { return find(Semantic::POSITION2); }
  constexpr bool hasVertexColor() const { return find(Semantic::DIFFUSE); }
  constexpr std::size_t vertexSizeInDWORDs() const { return words_; }
  constexpr std::size_t vertexSizeInBytes() const { return 4 * std::size_t{words_}; }
  std::string toString() const;

  // Also compares the unused elements, which are equal because they keep their initial zeros.
  bool operator==(const VertexDeclaration&) const = default;

 private:
  // Appends an element where the previous one ends. For XYZ_DIFFUSE, POSITION gets offset 0 and
  // raises `words_` to 3; DIFFUSE then gets offset 3 and raises it to 4, so a vertex has 16 bytes.
  constexpr VertexDeclaration with(Semantic semantic, Type type, int words) const {
    VertexDeclaration longer = *this;
    // A ninth element makes `at` throw, which is a compile error in a constexpr declaration.
    longer.elements_.at(count_) = {semantic, type, words_};
    ++longer.count_;
    longer.words_ = static_cast<std::uint8_t>(words_ + words);
    return longer;
  }

  std::array<Element, 8> elements_{};
  // Eight elements of at most four words make 32 words, so a byte is enough.
  std::uint8_t count_ = 0, words_ = 0;
};

namespace KnownVertexDeclarations {
using enum VertexAttributeSemantic;
// Extending a declaration keeps the offsets of its attributes: TEXCOORD0 is at word 6 in
// XYZ_NORMAL_TEX1 and in all that start with it.
inline constexpr VertexDeclaration
    XYZ_DIFFUSE = VertexDeclaration().FLOAT3(POSITION).BYTES4(DIFFUSE),
    XYZRHW_DIFFUSE = VertexDeclaration().FLOAT4(XYZRHW).BYTES4(DIFFUSE),
    XYZ_NORMAL_TEX1 = VertexDeclaration().FLOAT3(POSITION).FLOAT3(NORMAL).FLOAT2(TEXCOORD0),
    XYZ_NORMAL_TEX1_TANGENTH = XYZ_NORMAL_TEX1.BYTES4(TANGENTH),
    XYZRHW_DIFFUSE_TEX1 = XYZRHW_DIFFUSE.FLOAT2(TEXCOORD0),
    XYZRHW_DIFFUSE_TEX2 = XYZRHW_DIFFUSE_TEX1.FLOAT2(TEXCOORD1),
    XYZRHW_DIFFUSE_SPECULAR_TEX2 = XYZRHW_DIFFUSE.BYTES4(SPECULAR).FLOAT2(TEXCOORD0).FLOAT2(TEXCOORD1),
    XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0 =
        VertexDeclaration().FLOAT3(POSITION).BYTES4(NORMALQ).FLOAT3(POSITION2).BYTES4(NORMALQ2).FLOAT2(
            TEXCOORD0),
    XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0 = XYZ_NORMAL_TEX1.FLOAT1(BLENDWEIGHT).BYTES4(BLENDINDICES0),
    XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0_TANGENTH =
        XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0.BYTES4(TANGENTH);

// Finds a declaration by its name in model files. Returns null if the name is unknown.
const VertexDeclaration* find(std::string_view name);
}  // namespace KnownVertexDeclarations

}  // namespace gpu
