#include "gpu/texture_cache.h"

namespace gpu {

TexturePtr TextureCache::TextureInstance(const std::shared_ptr<const std::string>& container) {
  std::weak_ptr<ManagedTexture>& entry = entryOf(container.get());
  TexturePtr texture = entry.lock();
  if (!texture) {
    texture = std::make_shared<ManagedTexture>(context_, container);
    entry = texture;
  }
  return texture;
}

TexturePtr TextureCache::TextureInstanceFromBitmapData(const runtime::PicturePtr& picture, bool mipmaps,
                                                       TextureFormat format) {
  std::weak_ptr<ManagedTexture>& entry = entryOf(picture.get());
  TexturePtr texture = entry.lock();
  if (!texture) {
    texture = std::make_shared<ManagedTexture>(context_, picture, mipmaps, format);
    entry = texture;
  }
  return texture;
}

// Returns where the source's texture is cached; empty if there is none.
std::weak_ptr<ManagedTexture>& TextureCache::entryOf(const void* source) {
  std::erase_if(textures_, [](const auto& entry) {
    const auto& [address, texture] = entry;
    return texture.expired();  // it has been destroyed, and its address may belong to another source now
  });
  return textures_[source];
}

}  // namespace gpu
