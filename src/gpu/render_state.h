// The settings for drawing triangles, such as blending and depth tests.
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
// Which side of triangles is chosen, for example to be hidden. CCW chooses their back, so that triangles stay
// visible if their corners are seen counter-clockwise. CW chooses their front, and leaves the others.
enum class CullMode3D : std::uint8_t { CCW, CW, NONE, BOTHSIDES };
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
  std::uint8_t colorWriteMask = 7;         // sum of red 1, green 2, blue 4 and alpha 8
  CullMode3D cullMode = CullMode3D::NONE;  // the side that isn't drawn
  struct Depth {
    bool write = true;
    CompFunc func = CompFunc::ALWAYS;
    bool operator==(const Depth&) const = default;
  } depth;
  struct Stencil {
    std::uint8_t mask = 255, writeMask = 255, reference = 0;
    CompFunc func = CompFunc::ALWAYS;
    StencilAction fail = StencilAction::KEEP, zFail = StencilAction::KEEP, pass = StencilAction::KEEP;
    // The side that these settings are for. The other one keeps its own, so that each can have different
    // ones.
    CullMode3D faces = CullMode3D::BOTHSIDES;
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

// Common combinations. Like a shader, each says how triangles are drawn.
inline constexpr RenderState DefaultStateShader;     // flat pictures, in the order in which they are drawn
inline constexpr RenderState GeomStateShader = [] {  // models, whose nearer parts hide others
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
