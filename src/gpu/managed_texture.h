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

  // For textures created with `bySteps`: fills at least this many further bytes. Returns true if the texture
  // was already complete.
  bool fillMore(std::size_t bytes);

  unsigned glName() const { return glName_; }  // its OpenGL name; 0 without a device

 private:
  ManagedTexture(ManagedContext3D& context, const TextureHeader& header,
                 std::shared_ptr<const std::string> container, Filling filling);
  void recover() override;
  void createAndBind();

  class StepwiseFilling;
  const std::function<void()> fillBoundTexture_;
  std::unique_ptr<StepwiseFilling> stepwiseFilling_;  // null once the texture is filled
  unsigned glName_ = 0;
};
using TexturePtr = std::shared_ptr<ManagedTexture>;

}  // namespace gpu
