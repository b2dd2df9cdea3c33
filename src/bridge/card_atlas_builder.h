// Packs pictures that are only known when a battle starts into one texture.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/application.h"
#include "runtime/text_field.h"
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

// The children of a container, each drawn as it is and found by its name
std::shared_ptr<const runtime::TextureAtlas> fromContainer(runtime::Application& application,
                                                           const runtime::Container& container,
                                                           bool mipmaps = false);

// A font of the characters that a text shows, as it shows them
runtime::FontPtr fontFromText(runtime::Application& application, const runtime::TextField& text);
runtime::FontPtr fontFromCharacters(runtime::Application& application, const runtime::FontPtr& font,
                                    const std::string& characters, double size);
}  // namespace CardAtlasBuilder

}  // namespace bridge
