// Texture files, whose pixels are packed in separate streams. So a large texture can be loaded in steps.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace gpu {

// The names list the channels, whatever their order in memory: in BGRA8888, the first byte is red. BGRA4444
// and BGR565 take half the memory: one has fewer colours, the other no alpha.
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

// Unpacks the pixels of a texture file, one stream after another.
class PackedPixels {
 public:
  PackedPixels(const TextureHeader& header, std::string_view container);  // the header of the same container

  std::size_t bytesLeft() const { return bytesLeft_; }
  std::size_t nextStreamSize() const;  // of its unpacked pixels, which are always whole rows
  // Writes the next stream's pixels to `target`, which needs room for `nextStreamSize()` bytes.
  void unpackNextStream(char* target);

 private:
  std::string_view packed_;  // the streams that haven't been unpacked yet
  std::size_t bytesLeft_;    // their unpacked size
};

}  // namespace gpu
