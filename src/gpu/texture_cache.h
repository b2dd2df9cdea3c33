// Textures that are shared by everything that draws the same picture. Each exists as long as it is in use.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "gpu/managed_texture.h"

namespace gpu {

class TextureCache {
 public:
  explicit TextureCache(ManagedContext3D& context) : context_(context) {}

  // Returns the texture of this texture file.
  TexturePtr TextureInstance(const std::shared_ptr<const std::string>& container);
  // Returns the picture's texture. If there is one already, it is returned whatever the other arguments are.
  TexturePtr TextureInstanceFromBitmapData(const runtime::PicturePtr& picture, bool mipmaps = false,
                                           TextureFormat format = TextureFormat::BGRA8888);
  // Returns a single white pixel, with which things without a texture of their own can be drawn.
  TexturePtr defaultWhiteTexture() { return TextureInstanceFromBitmapData(whitePixel_); }

 private:
  std::weak_ptr<ManagedTexture>& entryOf(const void* source);

  ManagedContext3D& context_;
  // By the address of the file or picture. A texture keeps its source alive, so no other source can have the
  // same address.
  std::map<const void*, std::weak_ptr<ManagedTexture>> textures_;
  const runtime::PicturePtr whitePixel_ =
      std::make_shared<runtime::Picture>(/*width=*/1, /*height=*/1, /*color=*/0xFFFFFFFF);
};

}  // namespace gpu
