// The textures that a pixel shader can read. Each has a number in the shader, its stage.
#pragma once

#include <array>
#include <span>

#include "gpu/managed_texture.h"

namespace gpu {

class TextureStages {
 public:
  void set(std::size_t stage, TexturePtr texture) { textures_.at(stage) = std::move(texture); }
  bool has(std::size_t stage) const { return textures_.at(stage) != nullptr; }
  void releaseExcept(std::span<const std::size_t> usedStages);

  // These need the window's OpenGL context.
  void create();  // also called after the device was lost
  void free();
  void bind(std::span<const std::size_t> usedStages);

  void forgetBound() { boundNames_ = {}; }  // lets the next call of `bind` bind all of them again
  // The OpenGL names of the samplers, which determine how a stage's texture is scaled and repeated
  const std::array<unsigned, 8>& samplers() const { return samplers_; }

 private:
  // By stage
  std::array<TexturePtr, 8> textures_;
  std::array<unsigned, 8> boundNames_{};  // the OpenGL names of the bound textures; 0 if this isn't known
  std::array<unsigned, 8> samplers_{};
};

}  // namespace gpu
