#include "models/asset_cache.h"

namespace models {

namespace {

// Returns what was loaded from a file, or null. Also removes the entries of freed objects.
template <class Known>
auto find(Known& known, const AssetCache::File& source) {
  std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
  const auto entry = known.find(source);
  return entry == known.end() ? nullptr : entry->second.lock();
}

}  // namespace

Model3DPtr AssetCache::ModelInstance(const File& source, const std::vector<std::string>& texture_packages) {
  if (const auto first = find(models_, source)) {
    const Model3DPtr model = first->instance();
    model->instance_of = first;
    return model;
  }
  const Model3DPtr first = ModelLoader({log_, clock_, context_, blocks_, packages_, techniques})
                               .loadFromMemory(*source, texture_packages);
  models_[source] = first;
  return first;
}

AnimationSetPtr AssetCache::AnimlInstance(const File& source) {
  if (auto known = find(animations_, source)) return known;
  const AnimationSetPtr loaded = AnimationSet::loadFromMemory(source, context_, blocks_);
  animations_[source] = loaded;
  return loaded;
}

void AssetCache::Reset() {
  models_.clear();
  animations_.clear();
}

}  // namespace models
