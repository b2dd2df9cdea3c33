// Packs pictures that are only known when a battle starts into one texture.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/application.h"
#include "runtime/container.h"
#include "runtime/texture.h"

namespace bridge {

struct AtlasPicture {
  std::string textureName;
  runtime::PicturePtr graphic;
};

class CardAtlasBuilder {
 public:
  using AtlasPtr = std::shared_ptr<const runtime::TextureAtlas>;
  static constexpr int DEFAULT_CANVAS_WIDTH = 2048;  // the largest width and height of an atlas

  // Packs the pictures into one texture, which is painted when it is first needed. If they don't fit, all of
  // them are halved until they do. Throws std::runtime_error if a picture has no pixels.
  static AtlasPtr fromPictureEntries(const std::vector<AtlasPicture>& pictures, bool mipmaps = false);

  // Draws each child of a container into the atlas, under the child's name.
  static AtlasPtr fromContainer(runtime::Application& application, const runtime::Container& container,
                                bool mipmaps = false);

 private:
  explicit CardAtlasBuilder(const std::vector<AtlasPicture>& pictures);
  bool findPlaces();
  runtime::PicturePtr makeCanvas(bool mipmaps) const;

  const std::vector<AtlasPicture>& pictures_;
  double scale_ = 1;                        // of all pictures in the atlas
  std::vector<runtime::Rectangle> places_;  // of each picture in the atlas, in pixels
};

}  // namespace bridge
