// Packs pictures that are only known when a battle starts into one texture.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/texture.h"

namespace bridge {

struct AtlasPicture {
  std::string textureName;
  runtime::PicturePtr graphic;
};

namespace CardAtlasBuilder {
inline constexpr int DEFAULT_CANVAS_WIDTH = 2048;

// Pictures that don't fit into the canvas are all halved until they do. The atlas is painted at the first
// look at it. Throws std::runtime_error for a picture without pixels.
std::shared_ptr<const runtime::TextureAtlas> fromPictureEntries(const std::vector<AtlasPicture>& pictures,
                                                                bool mipmaps = false);
}  // namespace CardAtlasBuilder

}  // namespace bridge
