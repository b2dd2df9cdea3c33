#include "gui/baked_objects_cache.h"

#include <algorithm>

#include "gui/tools.h"

namespace gui {

runtime::TexturePtr BackedObjectsCache::getCachedBakedObject(runtime::DisplayObject& object, int width,
                                                             int height) {
  constexpr std::size_t mostBytes = 4 << 20;
  if (total_bytes_ >= mostBytes) purge();
  const auto known = std::ranges::find_if(baked_, [&](const Baked& baked) {
    return baked.width == width && baked.height == height && baked.object.lock().get() == &object;
  });
  if (known != baked_.end()) return known->texture;

  const auto texture = std::make_shared<runtime::Texture>(Bake(application_, object, width, height));
  baked_.push_back({object.weak_from_this(), width, height, texture});
  total_bytes_ += static_cast<std::size_t>(width) * height * 4;
  return texture;
}

void BackedObjectsCache::purge() {
  baked_.clear();
  total_bytes_ = 0;
}

}  // namespace gui
