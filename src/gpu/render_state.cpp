/*
 * Turns a RenderState into OpenGL calls. `apply` compares it group by group with the state sent
 * before and passes on the groups that differ, while tables translate our enumerators into
 * OpenGL's constants. Nothing here remembers what the device has, so `last` must describe its real
 * settings, or a group that seems equal keeps a wrong value.
 */
#include "gpu/render_state.h"

#include <GLES3/gl3.h>

#include "runtime/lists.h"

namespace gpu {

namespace {

// OpenGL's constants, indexed by the enumerations
constexpr unsigned blendModes[]{GL_DST_ALPHA,
                                GL_DST_COLOR,
                                GL_ONE,
                                GL_ONE_MINUS_DST_ALPHA,
                                GL_ONE_MINUS_DST_COLOR,
                                GL_ONE_MINUS_SRC_ALPHA,
                                GL_ONE_MINUS_SRC_COLOR,
                                GL_SRC_ALPHA,
                                GL_SRC_COLOR,
                                GL_ZERO};
constexpr unsigned sides[]{GL_BACK, GL_FRONT, GL_NONE, GL_FRONT_AND_BACK};
constexpr unsigned comparisons[]{GL_ALWAYS, GL_EQUAL,  GL_GREATER, GL_GEQUAL,
                                 GL_LESS,   GL_LEQUAL, GL_NEVER,   GL_NOTEQUAL};
constexpr unsigned actions[]{GL_DECR,   GL_DECR_WRAP, GL_INCR,    GL_INCR_WRAP,
                             GL_INVERT, GL_KEEP,      GL_REPLACE, GL_ZERO};
constexpr unsigned wraps[]{GL_CLAMP_TO_EDGE, GL_REPEAT};
constexpr unsigned filters[]{GL_LINEAR, GL_NEAREST};
// The row is the filter between mipmaps, the column the filter within one. The last row uses no
// mipmaps.
constexpr unsigned mipFilters[][2]{{GL_LINEAR_MIPMAP_LINEAR, GL_NEAREST_MIPMAP_LINEAR},
                                   {GL_LINEAR_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_NEAREST},
                                   {GL_LINEAR, GL_NEAREST}};
static_assert(runtime::goesUpTo(blendModes, BlendMode3D::ZERO) &&
              runtime::goesUpTo(sides, CullMode3D::BOTHSIDES) &&
              runtime::goesUpTo(comparisons, CompFunc::NOTEQUAL) &&
              runtime::goesUpTo(actions, StencilAction::ZERO) &&
              runtime::goesUpTo(wraps, SamplerWrapMode::REPEAT) &&
              runtime::goesUpTo(filters, SamplerFilter::NEAREST) &&
              runtime::goesUpTo(mipFilters, SamplerMipFilter::NONE));

// Returns OpenGL's constant for one of our enumerators.
template <class Value, std::size_t size>
unsigned glValue(const unsigned (&table)[size], Value value) {
  // The index isn't checked, and the tables have to keep the enumerators' order: CullMode3D::CW is
  // 1 and gives sides[1], GL_FRONT.
  return table[static_cast<std::size_t>(value)];
}

void setEnabled(unsigned capability, bool isEnabled) {
  if (isEnabled) {
    glEnable(capability);
  } else {
    glDisable(capability);
  }
}

void applyCulling(CullMode3D mode) {
  const bool culls = mode != CullMode3D::NONE;
  setEnabled(GL_CULL_FACE, culls);
  // glCullFace doesn't accept GL_NONE, the table's entry for NONE, so a side is sent only while
  // culling is on.
  if (culls) glCullFace(glValue(sides, mode));
}

// Sends the settings of the stencil test to the device.
void applyStencil(const RenderState::Stencil& stencil) {
  const bool isUsed = stencil.faces != CullMode3D::NONE;
  setEnabled(GL_STENCIL_TEST, isUsed);
  // Sent even if the test is off, because glClear obeys this mask too. It applies to both sides,
  // unlike the settings below.
  glStencilMask(stencil.writeMask);
  if (!isUsed) return;

  const unsigned side = glValue(sides, stencil.faces);
  const unsigned comparison = glValue(comparisons, stencil.func);
  glStencilFuncSeparate(side, comparison, stencil.reference, stencil.mask);
  const unsigned onFailure = glValue(actions, stencil.fail);
  const unsigned onDepthFailure = glValue(actions, stencil.zFail);
  const unsigned onSuccess = glValue(actions, stencil.pass);
  glStencilOpSeparate(side, onFailure, onDepthFailure, onSuccess);
}

// `sampler` is an OpenGL name.
void applySampler(const RenderState::Sampler& settings, unsigned sampler) {
  const auto wrap = static_cast<int>(glValue(wraps, settings.wrap));
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, wrap);
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, wrap);

  const auto filterEnlarged = static_cast<int>(glValue(filters, settings.filter));
  glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, filterEnlarged);

  // Only textures that are drawn smaller use mipmaps.
  const auto& filtersWithMipmaps = mipFilters[static_cast<std::size_t>(settings.mipFilter)];
  // A linear filter with the nearest mipmap takes row 1 and column 0: GL_LINEAR_MIPMAP_NEAREST.
  const auto filterReduced = static_cast<int>(glValue(filtersWithMipmaps, settings.filter));
  glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, filterReduced);
}

}  // namespace

void apply(const RenderState& state, const RenderState* last, const std::array<unsigned, 8>& samplers) {
  const bool sendsAll = last == nullptr;
  if (sendsAll || last->blend != state.blend) {
    const unsigned source = glValue(blendModes, state.blend.source);
    const unsigned destination = glValue(blendModes, state.blend.destination);
    // Blending stays on even for opaque drawing: ONE and ZERO add the source times 1 to the
    // destination times 0, which leaves just the source.
    glEnable(GL_BLEND);
    glBlendEquation(GL_FUNC_ADD);
    glBlendFunc(source, destination);
  }
  if (sendsAll || last->colorWriteMask != state.colorWriteMask) {
    const int mask = state.colorWriteMask;
    // The default 7 is 1 + 2 + 4, so red, green and blue are written and alpha isn't.
    const bool red = mask & 1, green = mask & 2, blue = mask & 4, alpha = mask & 8;
    glColorMask(red, green, blue, alpha);
  }
  if (sendsAll || last->cullMode != state.cullMode) applyCulling(state.cullMode);
  if (sendsAll || last->depth != state.depth) {
    // OpenGL writes no depths while the test is off, so it stays on, and ALWAYS lets every pixel
    // pass.
    glEnable(GL_DEPTH_TEST);
    glDepthMask(state.depth.write);
    glDepthFunc(glValue(comparisons, state.depth.func));
  }
  if (sendsAll || last->stencil != state.stencil) applyStencil(state.stencil);
  for (std::size_t stage = 0; stage < samplers.size(); ++stage) {
    const RenderState::Sampler& settings = state.samplers[stage];
    // Only settings are compared, so `last` has to be null if `samplers` has other names than in
    // the last call.
    if (sendsAll || last->samplers[stage] != settings) applySampler(settings, samplers[stage]);
  }
}

}  // namespace gpu
