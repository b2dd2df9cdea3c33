// The settings for drawing triangles, such as blending and depth tests. Common combinations are constants.
#pragma once

#include <array>
#include <cstdint>

namespace gpu {

enum class BlendMode3D : std::uint8_t {
  DESTALPHA,
  DESTCOLOR,
  ONE,
  INVDESTALPHA,
  INVDESTCOLOR,
  INVSRCALPHA,
  INVSRCCOLOR,
  SRCALPHA,
  SRCCOLOR,
  ZERO
};
enum class CullMode3D : std::uint8_t { CCW, CW, NONE, BOTHSIDES };  // faces that aren't drawn
enum class CompFunc : std::uint8_t {
  ALWAYS,
  EQUAL,
  GREATER,
  GREATER_EQUAL,
  LESS,
  LESSEQUAL,
  NEVER,
  NOTEQUAL
};
enum class StencilAction : std::uint8_t { DECRSAT, DECRWRAP, INCRSAT, INCRWRAP, INVERT, KEEP, SET, ZERO };
enum class SamplerWrapMode : std::uint8_t { CLAMP, REPEAT };
enum class SamplerFilter : std::uint8_t { LINEAR, NEAREST };
enum class SamplerMipFilter : std::uint8_t { LINEAR, NEAREST, NONE };

struct RenderState {
  struct Blend {
    BlendMode3D source = BlendMode3D::ONE, destination = BlendMode3D::ZERO;
    bool operator==(const Blend&) const = default;
  } blend;
  std::uint8_t colorWriteMask = 7;  // sum of red 1, green 2, blue 4 and alpha 8
  CullMode3D cullMode = CullMode3D::NONE;
  struct Depth {
    bool write = true;
    CompFunc func = CompFunc::ALWAYS;
    bool operator==(const Depth&) const = default;
  } depth;
  struct Stencil {
    std::uint8_t mask = 255, writeMask = 255, reference = 0;
    CompFunc func = CompFunc::ALWAYS;
    StencilAction fail = StencilAction::KEEP, zFail = StencilAction::KEEP, pass = StencilAction::KEEP;
    CullMode3D faces = CullMode3D::BOTHSIDES;  // faces that these settings apply to
    bool operator==(const Stencil&) const = default;
  } stencil;
  struct Sampler {
    SamplerWrapMode wrap = SamplerWrapMode::REPEAT;
    SamplerFilter filter = SamplerFilter::NEAREST;
    SamplerMipFilter mipFilter = SamplerMipFilter::NONE;
    bool operator==(const Sampler&) const = default;
  };
  std::array<Sampler, 8> samplers;  // by texture stage
};

inline constexpr RenderState DefaultStateShader;

inline constexpr RenderState GeomStateShader = [] {
  RenderState state = DefaultStateShader;
  state.cullMode = CullMode3D::CW;
  state.depth.func = CompFunc::LESSEQUAL;
  state.samplers[0].filter = SamplerFilter::LINEAR;
  state.samplers[0].mipFilter = SamplerMipFilter::NEAREST;
  return state;
}();

// Sends the differences from `last` to the device, or everything if `last` is null. `samplers` contains the
// OpenGL names of the samplers.
void apply(const RenderState& state, const RenderState* last, const std::array<unsigned, 8>& samplers);

}  // namespace gpu
