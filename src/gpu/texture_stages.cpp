/*
 * Binds one texture and one sampler per stage to the OpenGL unit of the same number, and skips
 * stages whose texture is bound already. The skipping relies on `boundNames_`, so after other code
 * has bound textures, `forgetBound` must come before the next `bind`.
 */
#include "gpu/texture_stages.h"

#include <GLES3/gl3.h>

#include <algorithm>

namespace gpu {

void TextureStages::releaseExcept(std::span<const std::size_t> usedStages) {
  for (std::size_t stage = 0; stage < textures_.size(); ++stage) {
    const bool isUsed = std::ranges::find(usedStages, stage) != usedStages.end();
    if (!isUsed) textures_[stage].reset();
  }
}

void TextureStages::create() { glGenSamplers(static_cast<int>(samplers_.size()), samplers_.data()); }

void TextureStages::free() { glDeleteSamplers(static_cast<int>(samplers_.size()), samplers_.data()); }

void TextureStages::bind(std::span<const std::size_t> usedStages) {
  for (const std::size_t stage : usedStages) {
    // Each used stage must have a texture here, since the pointer is dereferenced unchecked.
    const ManagedTexture& texture = *textures_[stage];
    const unsigned name = texture.glName();
    const bool isBoundAlready = boundNames_[stage] == name;
    if (isBoundAlready) continue;
    boundNames_[stage] = name;

    const auto unit = static_cast<unsigned>(stage);
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(texture.cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, name);
    glBindSampler(unit, samplers_[stage]);
  }
}

}  // namespace gpu
