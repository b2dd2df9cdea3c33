// Textures in the device's memory. Each keeps its source, so that it can be restored if the device is lost.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "gpu/resource.h"
#include "gpu/texture_file.h"
#include "runtime/picture.h"

namespace gpu {

class ManagedTexture : public Resource {
 public:
  enum Filling { atOnce, bySteps };
  ManagedTexture(ManagedContext3D& context, std::shared_ptr<const std::string> container,
                 Filling filling = atOnce);
  ManagedTexture(ManagedContext3D& context, runtime::PicturePtr picture, bool mipmaps,
                 TextureFormat format = TextureFormat::BGRA8888);
  ~ManagedTexture() override;

  const TextureFormat format;
  const bool cube;
  const int width, height;

  // For textures created with `bySteps`. `fillMore` fills at least this many further bytes. If the device is
  // lost meanwhile, the texture counts as complete, since the next frame fills it at once.
  bool isComplete() const;
  void fillMore(std::size_t bytes);

  unsigned glName() const { return glName_; }  // its OpenGL name; 0 without a device

 private:
  ManagedTexture(ManagedContext3D& context, const TextureHeader& header,
                 std::shared_ptr<const std::string> container, Filling filling);
  void recover() override;
  void createAndBind();

  class PartialUpload;
  const std::function<void()> uploadSource_;      // fills the bound texture at once
  std::unique_ptr<PartialUpload> partialUpload_;  // null once the texture is complete
  unsigned glName_ = 0;
};
using TexturePtr = std::shared_ptr<ManagedTexture>;

}  // namespace gpu
