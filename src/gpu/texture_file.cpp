#include "gpu/texture_file.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "runtime/compression.h"

namespace gpu {

namespace {

// Number of unpacked bytes in each zlib stream of a container; the last stream contains the rest. Unpacking
// stream by stream takes no longer than unpacking everything at once. Each stream contains whole rows, since
// a row has at most 2^15 bytes.
constexpr std::size_t streamSize = 1 << 19;

constexpr std::size_t versionOffset = 6, kindOffset = 12, widthOffset = 13, heightOffset = 14;
constexpr char knownVersion = '\xFF', uncompressed = 0;
constexpr int cubeFlag = 128;  // added to the format's code in the byte at `kindOffset`
constexpr int largestExponent = 13;

// Reads a byte of the header. Throws if the container is too short or has another version.
unsigned char byteOf(std::string_view container, std::size_t offset) {
  const bool isTooShort = container.size() <= TextureHeader::size;
  if (isTooShort || container[versionOffset] != knownVersion) {
    throw std::runtime_error("a texture of no known version");
  }
  return static_cast<unsigned char>(container[offset]);
}

// There are two codes for each format.
TextureFormat formatOf(int code) {
  if (code > 5) throw std::runtime_error("a texture of the unknown format " + std::to_string(code));
  constexpr TextureFormat formats[]{TextureFormat::BGRA8888, TextureFormat::COMPRESSED,
                                    TextureFormat::COMPRESSEDALPHA};
  return formats[code / 2];
}

// Returns a width or height, which the header contains as an exponent: 10 means 1024 pixels.
int sizeOf(int exponent) {
  if (exponent > largestExponent) throw std::runtime_error("a texture is too large");
  return 1 << exponent;
}

}  // namespace

// One byte contains the format, and a flag for cube maps. Their sides are squares, so only the width is read.
TextureHeader::TextureHeader(std::string_view container)
    : format(formatOf(byteOf(container, kindOffset) & ~cubeFlag)),
      cube(byteOf(container, kindOffset) & cubeFlag),
      width(sizeOf(byteOf(container, widthOffset))),
      height(cube ? width : sizeOf(byteOf(container, heightOffset))) {}

std::size_t TextureHeader::numBytes() const {
  const std::size_t sides = cube ? 6 : 1;
  if (format == TextureFormat::BGRA8888) return sides * 4 * width * height;

  // Compressed textures consist of blocks of 4 x 4 pixels.
  const std::size_t blocksPerRow = std::size_t(width + 3) / 4;
  const std::size_t blockRows = std::size_t(height + 3) / 4;
  const std::size_t blockSize = format == TextureFormat::COMPRESSED ? 8 : 16;
  return sides * blocksPerRow * blockRows * blockSize;
}

// The opposite of `sizeOf`: returns 10 for 1024 pixels. Throws for other numbers than powers of two.
static char exponentOf(int size) {
  const auto side = static_cast<unsigned>(size);
  const bool isPowerOfTwo = std::has_single_bit(side);
  if (!isPowerOfTwo) throw std::runtime_error("a texture's sides have to be powers of two");
  return static_cast<char>(std::countr_zero(side));
}

std::string packTexture(std::span<const std::uint32_t> pixels, int width, int height) {
  std::string container(TextureHeader::size, '\0');  // only four bytes of the header are used
  container[versionOffset] = knownVersion;
  container[kindOffset] = uncompressed;  // and no cube map
  container[widthOffset] = exponentOf(width);
  container[heightOffset] = exponentOf(height);

  const std::string_view bytes(reinterpret_cast<const char*>(pixels.data()), pixels.size_bytes());
  // Separate streams allow loading a large texture in steps.
  for (std::size_t offset = 0; offset < bytes.size(); offset += streamSize) {
    container += runtime::deflate(bytes.substr(offset, streamSize));
  }
  return container;
}

std::string unpackTexture(std::string_view container) {
  const TextureHeader header(container);  // throws if the container is too short for one
  PackedPixels packed(header, container);
  // Grows step by step, since a broken header may claim far more pixels than the file contains.
  std::string pixels;
  while (packed.bytesLeft() > 0) {
    const std::size_t oldSize = pixels.size();
    pixels.resize(oldSize + packed.nextStreamSize());
    packed.unpackNextStream(/*target=*/pixels.data() + oldSize);
  }
  return pixels;
}

PackedPixels::PackedPixels(const TextureHeader& header, std::string_view container)
    : packed_(container.substr(TextureHeader::size)), bytesLeft_(header.numBytes()) {}

std::size_t PackedPixels::nextStreamSize() const { return std::min(bytesLeft_, streamSize); }

void PackedPixels::unpackNextStream(char* target) {
  const std::size_t size = nextStreamSize();
  const std::size_t packedSize = runtime::inflateInto({target, size}, packed_);
  packed_.remove_prefix(packedSize);  // the next stream follows
  bytesLeft_ -= size;
}

}  // namespace gpu
