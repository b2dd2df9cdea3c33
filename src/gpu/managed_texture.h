// Textures in the device's memory. Each keeps its source, so that it can be restored if the device is lost.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "gpu/resource.h"
#include "runtime/picture.h"

namespace gpu {

// BGRA4444 and BGR565 take half the memory: one has fewer colours, the other no alpha.
enum class TextureFormat : std::uint8_t { BGRA8888, BGRA4444, BGR565, COMPRESSED, COMPRESSEDALPHA };

// The header of a texture file. Its 15 bytes are followed by all rows, or ETC2 blocks, in zlib streams that
// contain half a megabyte each. A cube map has six sides, one after another.
struct TextureHeader {
  explicit TextureHeader(std::string_view container);  // throws std::runtime_error if it is broken

  TextureFormat format;
  bool cube;
  int width, height;             // powers of two
  std::size_t numBytes() const;  // of all pixels, when unpacked

  static constexpr std::size_t size = 15;
};
// Expects pixels whose first byte is red, and whose colours are premultiplied by alpha.
std::string packTexture(std::span<const std::uint32_t> pixels, int width, int height);
std::string unpackTexture(std::string_view container);  // throws std::runtime_error if it is broken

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
