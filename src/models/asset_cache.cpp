#include "models/asset_cache.h"

namespace models {

namespace {

// Removes the entries of objects that nobody uses any more.
template <class ObjectsByFile>
void removeFreed(ObjectsByFile& objects) {
  std::erase_if(objects, [](const auto& entry) {
    const auto& [file, object] = entry;
    return object.expired();
  });
}

// Returns the file's model or animation; null if it isn't in use.
template <class ObjectsByFile>
auto findUsed(const ObjectsByFile& objects, const AssetCache::File& file) {
  const auto entry = objects.find(file);
  return entry == objects.end() ? nullptr : entry->second.lock();
}

}  // namespace

// Loads a model, or copies it if the file's model is already in use.
Model3DPtr AssetCache::ModelInstance(const File& source, const std::vector<std::string>& texture_packages) {
  removeFreed(models_);
  // The copy keeps the first model alive, which is copied for further instances.
  if (const auto first = findUsed(models_, source)) return first->instance();

  const ModelLoader::Services services{log_, clock_, context_, blocks_, packages_, techniques};
  const Model3DPtr loaded = ModelLoader::loadFromMemory(services, *source, texture_packages);
  models_[source] = loaded;
  return loaded;
}

// Returns the file's animation, which all models share.
AnimationSetPtr AssetCache::AnimlInstance(const File& source) {
  removeFreed(animations_);
  if (AnimationSetPtr cached = findUsed(animations_, source)) return cached;

  const AnimationSetPtr loaded = AnimationSet::loadFromMemory(source, context_, blocks_);
  animations_[source] = loaded;
  return loaded;
}

void AssetCache::Reset() {
  models_.clear();
  animations_.clear();
}

}  // namespace models
