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
constexpr unsigned faces[]{GL_BACK, GL_FRONT, GL_NONE, GL_FRONT_AND_BACK};
constexpr unsigned comparisons[]{GL_ALWAYS, GL_EQUAL,  GL_GREATER, GL_GEQUAL,
                                 GL_LESS,   GL_LEQUAL, GL_NEVER,   GL_NOTEQUAL};
constexpr unsigned actions[]{GL_DECR,   GL_DECR_WRAP, GL_INCR,    GL_INCR_WRAP,
                             GL_INVERT, GL_KEEP,      GL_REPLACE, GL_ZERO};
constexpr unsigned wraps[]{GL_CLAMP_TO_EDGE, GL_REPEAT};
constexpr unsigned filters[]{GL_LINEAR, GL_NEAREST};
constexpr unsigned mipFilters[][2]{{GL_LINEAR_MIPMAP_LINEAR, GL_NEAREST_MIPMAP_LINEAR},
                                   {GL_LINEAR_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_NEAREST},
                                   {GL_LINEAR, GL_NEAREST}};
static_assert(runtime::goesUpTo(blendModes, BlendMode3D::ZERO) &&
              runtime::goesUpTo(faces, CullMode3D::BOTHSIDES) &&
              runtime::goesUpTo(comparisons, CompFunc::NOTEQUAL) &&
              runtime::goesUpTo(actions, StencilAction::ZERO) &&
              runtime::goesUpTo(wraps, SamplerWrapMode::REPEAT) &&
              runtime::goesUpTo(filters, SamplerFilter::NEAREST) &&
              runtime::goesUpTo(mipFilters, SamplerMipFilter::NONE));

template <class Value, std::size_t size>
unsigned of(const unsigned (&table)[size], Value value) {
  return table[static_cast<std::size_t>(value)];
}

void set(unsigned ability, bool on) { on ? glEnable(ability) : glDisable(ability); }

}  // namespace

void apply(const RenderState& state, const RenderState* last, const std::array<unsigned, 8>& samplers) {
  const auto differs = [&](auto RenderState::*group) { return !last || last->*group != state.*group; };
  if (differs(&RenderState::blend)) {
    glEnable(GL_BLEND);
    glBlendEquation(GL_FUNC_ADD);
    glBlendFunc(of(blendModes, state.blend.source), of(blendModes, state.blend.destination));
  }
  if (differs(&RenderState::colorWriteMask)) {
    const int mask = state.colorWriteMask;
    glColorMask((mask & 1) != 0, (mask & 2) != 0, (mask & 4) != 0, (mask & 8) != 0);
  }
  if (differs(&RenderState::cullMode)) {
    set(GL_CULL_FACE, state.cullMode != CullMode3D::NONE);
    if (state.cullMode != CullMode3D::NONE) glCullFace(of(faces, state.cullMode));
  }
  if (differs(&RenderState::depth)) {
    glEnable(GL_DEPTH_TEST);
    glDepthMask(state.depth.write);
    glDepthFunc(of(comparisons, state.depth.func));
  }
  if (differs(&RenderState::stencil)) {
    const RenderState::Stencil& stencil = state.stencil;
    set(GL_STENCIL_TEST, stencil.faces != CullMode3D::NONE);
    glStencilMask(stencil.writeMask);
    if (stencil.faces != CullMode3D::NONE) {
      const unsigned side = of(faces, stencil.faces);
      glStencilFuncSeparate(side, of(comparisons, stencil.func), stencil.reference, stencil.mask);
      glStencilOpSeparate(side, of(actions, stencil.fail), of(actions, stencil.zFail),
                          of(actions, stencil.pass));
    }
  }
  for (std::size_t stage = 0; stage < samplers.size(); ++stage) {
    const auto& [wrap, filter, mipFilter] = state.samplers[stage];
    if (last && last->samplers[stage] == state.samplers[stage]) continue;
    const unsigned sampler = samplers[stage];
    for (const unsigned axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}) {
      glSamplerParameteri(sampler, axis, static_cast<int>(of(wraps, wrap)));
    }
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, static_cast<int>(of(filters, filter)));
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER,
                        static_cast<int>(of(mipFilters[static_cast<std::size_t>(mipFilter)], filter)));
  }
}

}  // namespace gpu
