// A package of shaders, created by the build. It contains the variants of each entry point, one for every set
// of switches.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "gpu/vertex_declaration.h"

namespace gpu {

using Register = std::array<float, 4>;  // of a shader's constants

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

// A shader's parameter, and where it is in the variant that was queried last
struct UniformBinding {
  std::uint32_t hash;  // of its name
  UniformBindingType type;
  bool active = false;                 // whether that variant uses it
  std::uint32_t index = 0, count = 0;  // registers; for a sampler its texture stage
};

// One variant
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
  std::vector<std::size_t> stages;  // the textures that it samples
};
using ShaderSourcePtr = std::shared_ptr<const ShaderSource>;

class PreShader3D {
 public:
  enum Profile : std::uint32_t { PROFILE_VP, PROFILE_FP };  // vertex and pixel programs

  explicit PreShader3D(std::string package) : package_(std::move(package)) {}

  // Returns null if there is no such variant. A broken package throws std::runtime_error.
  ShaderSourcePtr queryShaderSource(std::uint32_t entry_hash, Profile profile, std::uint32_t hash,
                                    std::span<UniformBinding> bindtab);

 private:
  const std::string package_;
  std::map<std::pair<std::uint32_t, std::uint32_t>, ShaderSourcePtr> source_cache_;
};

}  // namespace gpu
