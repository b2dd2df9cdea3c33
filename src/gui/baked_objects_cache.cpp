#include "gui/baked_objects_cache.h"

#include <algorithm>

#include "gui/tools.h"

namespace gui {

runtime::TexturePtr BackedObjectsCache::getCachedBakedObject(runtime::DisplayObject& object, int width,
                                                             int height) {
  constexpr std::size_t mostBytes = 4 << 20, bytesPerPixel = 4;
  if (total_bytes_ >= mostBytes) purge();
  const auto cached = std::ranges::find_if(pictures_, [&](const CachedPicture& picture) {
    return picture.width == width && picture.height == height && picture.object.lock().get() == &object;
  });
  if (cached != pictures_.end()) return cached->texture;

  const auto texture = std::make_shared<runtime::Texture>(Bake(application_, object, width, height));
  pictures_.push_back({object.weak_from_this(), width, height, texture});
  total_bytes_ += bytesPerPixel * width * height;
  return texture;
}

void BackedObjectsCache::purge() {
  pictures_.clear();
  total_bytes_ = 0;
}

}  // namespace gui
