// Loads each model and animation only once while it is in use. Files are identified by their address in
// memory, so a file that was read twice is also loaded twice.
#pragma once

#include <map>

#include "models/model_loader.h"

namespace models {

class AssetCache {  // has to outlive its models and animations
 public:
  AssetCache(const core::GameClock& clock, gpu::ManagedContext3D& context, const PackageManager& packages,
             runtime::Log& log)
      : clock_(clock), context_(context), packages_(packages), log_(log) {}

  using File = std::shared_ptr<const std::string>;
  RenderingTechniques techniques;
  Model3DPtr ModelInstance(const File& source, const std::vector<std::string>& texture_packages);
  AnimationSetPtr AnimlInstance(const File& source);
  void Reset();  // clears the cache; objects in use stay valid

 private:
  template <class Object>
  using ObjectsByFile = std::map<std::weak_ptr<const std::string>, std::weak_ptr<Object>, std::owner_less<>>;

  const core::GameClock& clock_;
  gpu::ManagedContext3D& context_;
  const PackageManager& packages_;
  runtime::Log& log_;
  gpu::HardwareBufferBlockManager blocks_{context_};
  ObjectsByFile<const Model3D> models_;  // the first instance of each
  ObjectsByFile<const AnimationSet> animations_;
};

}  // namespace models
