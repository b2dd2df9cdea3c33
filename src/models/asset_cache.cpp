#include "models/asset_cache.h"

namespace models {

namespace {

template <class ObjectsByFile>
void removeFreed(ObjectsByFile& objects) {
  std::erase_if(objects, [](const auto& entry) { return entry.second.expired(); });
}

// Returns null if the file's object isn't in use.
template <class ObjectsByFile>
auto find(const ObjectsByFile& objects, const AssetCache::File& file) {
  const auto entry = objects.find(file);
  return entry == objects.end() ? nullptr : entry->second.lock();
}

}  // namespace

Model3DPtr AssetCache::ModelInstance(const File& source, const std::vector<std::string>& texture_packages) {
  removeFreed(models_);
  if (const auto first = find(models_, source)) {
    const Model3DPtr copy = first->instance();
    copy->instance_of = first;
    return copy;
  }
  ModelLoader loader({log_, clock_, context_, blocks_, packages_, techniques});
  const Model3DPtr loaded = loader.loadFromMemory(*source, texture_packages);
  models_[source] = loaded;
  return loaded;
}

AnimationSetPtr AssetCache::AnimlInstance(const File& source) {
  removeFreed(animations_);
  if (auto cached = find(animations_, source)) return cached;
  const AnimationSetPtr loaded = AnimationSet::loadFromMemory(source, context_, blocks_);
  animations_[source] = loaded;
  return loaded;
}

void AssetCache::Reset() {
  models_.clear();
  animations_.clear();
}

}  // namespace models
