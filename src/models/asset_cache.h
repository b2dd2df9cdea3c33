// Loads each model and animation once, as long as somebody has it. Files are known by their bytes in memory:
// who loads the same file twice gets two of everything.
#pragma once

#include <map>

#include "models/model_loader.h"

namespace models {

class AssetCache {  // outlives all that it hands out
 public:
  AssetCache(const core::GameClock& clock, gpu::ManagedContext3D& context, const PackageManager& packages,
             runtime::Log& log)
      : clock_(clock), context_(context), packages_(packages), log_(log) {}

  using File = std::shared_ptr<const std::string>;
  RenderingTechniques techniques;
  Model3DPtr ModelInstance(const File& source, const std::vector<std::string>& texture_packages);
  AnimationSetPtr AnimlInstance(const File& source);
  void Reset();  // forgets them; whoever has one keeps it

 private:
  template <class Object>
  using Known = std::map<std::weak_ptr<const std::string>, std::weak_ptr<Object>, std::owner_less<>>;

  const core::GameClock& clock_;
  gpu::ManagedContext3D& context_;
  const PackageManager& packages_;
  runtime::Log& log_;
  gpu::HardwareBufferBlockManager blocks_{context_};
  Known<const Model3D> models_;
  Known<const AnimationSet> animations_;
};

}  // namespace models
