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

// Packs the pictures into one texture, which is painted when it is first needed. If they don't fit, all of
// them are halved until they do. Throws std::runtime_error if a picture has no pixels.
std::shared_ptr<const runtime::TextureAtlas> fromPictureEntries(const std::vector<AtlasPicture>& pictures,
                                                                bool mipmaps = false);

// Draws each child of a container into the atlas, under the child's name.
std::shared_ptr<const runtime::TextureAtlas> fromContainer(runtime::Application& application,
                                                           const runtime::Container& container,
                                                           bool mipmaps = false);

// Makes a bitmap font of a text's characters, in the size and colour in which the text is drawn.
runtime::FontPtr fontFromText(runtime::Application& application, const runtime::TextField& text);
// Makes a bitmap font of these characters.
runtime::FontPtr fontFromCharacters(runtime::Application& application, const runtime::FontPtr& font,
                                    const std::string& characters, double size);
}  // namespace CardAtlasBuilder

}  // namespace bridge
