/*
 * Draws an object when a size is first requested, then returns the same texture until the cache is
 * purged, even if the object has changed since.
 */
#include "gui/baked_objects_cache.h"

#include "gui/baking.h"

namespace gui {

runtime::TexturePtr BackedObjectsCache::getCachedBakedObject(runtime::DisplayObject& object, int width,
                                                             int height) {
  constexpr std::size_t mostBytes = 4 << 20;  // 4 MB
  if (total_bytes_ >= mostBytes) purge();

  for (const CachedPicture& cached : pictures_) {
    const bool hasSameSize = cached.width == width && cached.height == height;
    // An expired pointer gives null, so a new object at a destroyed one's address never gets the
    // old picture.
    const bool showsObject = cached.object.lock().get() == &object;
    if (hasSameSize && showsObject) return cached.texture;
  }

  const runtime::PicturePtr picture = Bake(application_, object, width, height);
  const auto texture = std::make_shared<runtime::Texture>(picture);
  pictures_.push_back({object.weak_from_this(), width, height, texture});
  constexpr std::size_t bytesPerPixel = 4;
  // A picture of 512 x 512 pixels counts as 1 MB, so after four of them the next call purges
  // first.
  total_bytes_ += bytesPerPixel * width * height;
  return texture;
}

void BackedObjectsCache::purge() {
  pictures_.clear();
  total_bytes_ = 0;
}

}  // namespace gui
