// A package of shaders, created by the build. It contains several variants of each shader, one for every
// combination of switches.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "gpu/vertex_declaration.h"

namespace gpu {

using Register = std::array<float, 4>;  // a shader's constants are stored in registers of four numbers
inline constexpr std::size_t vertexRegisters = 128,
                             pixelRegisters = 28;  // number of registers in each shader

enum class UniformBindingType : std::int32_t {
  FLOAT,
  VEC2,
  VEC3,
  VEC4,
  MAT2,
  MAT2X3,
  MAT3,
  MAT4,
  MAT3X4,
  SAMPLER2D,
  SAMPLERCUBE,
  VEC4_ARRAY
};

// A shader's parameter, and where a variant of the shader expects it
struct UniformBinding {
  std::uint32_t hash;  // hash of the parameter's name
  UniformBindingType type;
  bool active = false;  // whether the shader variant uses this parameter
  // The first register and the number of registers. For a sampler, `index` is its texture stage.
  std::uint32_t index = 0, count = 0;
};

// One variant of a shader
struct ShaderSource {
  struct ConstantBlock {
    std::size_t index;
    std::vector<Register> registers;
  };
  struct Attribute {
    unsigned stream;
    VertexAttributeSemantic semantic;
  };

  std::string code;
  std::vector<ConstantBlock> constant_blocks;
  std::vector<Attribute> attributes;
  std::vector<std::size_t> textureStages;  // those that the shader samples
};
using ShaderSourcePtr = std::shared_ptr<const ShaderSource>;

class PreShader3D {
 public:
  enum Profile : std::uint32_t { PROFILE_VP, PROFILE_FP };  // vertex shaders and pixel shaders

  explicit PreShader3D(std::string package) : package_(std::move(package)) {}

  struct Variant {
    std::uint32_t entryHash;  // identifies the shader
    Profile profile;
    std::uint32_t variantHash;  // has a bit for each switch
    auto operator<=>(const Variant&) const = default;
  };
  // Returns null if the package doesn't contain this variant. A broken package throws std::runtime_error,
  // here and below.
  ShaderSourcePtr queryShaderSource(const Variant& variant);
  // Completes the bindings: sets where this variant expects each of the parameters.
  void bindParameters(const Variant& variant, std::span<UniformBinding> bindtab) const;

 private:
  std::optional<std::string_view> find(const Variant& variant) const;

  const std::string package_;
  std::map<Variant, ShaderSourcePtr> sources_;  // those that were queried before
};

}  // namespace gpu
