#include "gpu/managed_texture.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/graphics.h"
#include "runtime/log.h"

namespace gpu {

namespace {

// Places in the header
constexpr std::size_t version = 6, kind = 12, widthExponent = 13, heightExponent = 14;
constexpr int largestExponent = 13;

unsigned char byteOf(std::string_view container, std::size_t place) {
  if (container.size() <= TextureHeader::size || static_cast<unsigned char>(container[version]) != 255) {
    throw std::runtime_error("a texture of no known version");
  }
  return static_cast<unsigned char>(container[place]);
}

TextureFormat formatOf(int code) {
  if (code > 5) throw std::runtime_error("a texture of the unknown format " + std::to_string(code));
  return code < 2   ? TextureFormat::BGRA8888
         : code < 4 ? TextureFormat::COMPRESSED
                    : TextureFormat::COMPRESSEDALPHA;
}

int sizeOf(int exponent) {
  if (exponent > largestExponent) throw std::runtime_error("a texture is too large");
  return 1 << exponent;
}

// Fills the texture that is bound.
void fill(const TextureHeader& header, std::string_view container) {
  const auto& [format, cube, width, height] = header;
  const std::size_t sides = cube ? 6 : 1, blocks = std::size_t(width + 3) / 4 * (std::size_t(height + 3) / 4);
  const std::size_t sideSize = format == TextureFormat::BGRA8888     ? std::size_t{4} * width * height
                               : format == TextureFormat::COMPRESSED ? 8 * blocks
                                                                     : 16 * blocks;
  const std::string pixels = runtime::inflate(container.substr(TextureHeader::size), sides * sideSize);
  if (pixels.size() != sides * sideSize) throw std::runtime_error("a texture lacks pixels");
  const unsigned inside = format == TextureFormat::BGRA8888     ? GL_RGBA8
                          : format == TextureFormat::COMPRESSED ? GL_COMPRESSED_RGB8_ETC2
                                                                : GL_COMPRESSED_RGBA8_ETC2_EAC;
  glTexStorage2D(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, 1, inside, width, height);
  for (std::size_t side = 0; side < sides; ++side) {
    const unsigned place = cube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + side : GL_TEXTURE_2D;
    const char* first = pixels.data() + side * sideSize;
    if (format == TextureFormat::BGRA8888) {
      glTexSubImage2D(place, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, first);
    } else {
      glCompressedTexSubImage2D(place, 0, 0, 0, width, height, inside, static_cast<int>(sideSize), first);
    }
  }
}

std::vector<std::uint32_t> premultiplied(const runtime::Picture& picture) {
  std::vector<std::uint32_t> pixels(static_cast<std::size_t>(picture.width()) * picture.height());
  std::transform(picture.pixels(), picture.pixels() + pixels.size(), pixels.begin(),
                 [](auto pixel) { return runtime::redFirst(runtime::premultiplied(pixel)); });
  return pixels;
}

void fill(const runtime::Picture& picture, bool mipmaps, TextureFormat format) {
  const int width = picture.width(), height = picture.height();
  const auto largest = static_cast<unsigned>(std::max(width, height));
  const unsigned inside = format == TextureFormat::BGRA4444 ? GL_RGBA4
                          : format == TextureFormat::BGR565 ? GL_RGB565
                                                            : GL_RGBA8;
  glTexStorage2D(GL_TEXTURE_2D, mipmaps ? std::bit_width(largest) : 1, inside, width, height);
  const std::vector<std::uint32_t> pixels = premultiplied(picture);
  if (format == TextureFormat::BGR565) {
    std::vector<std::uint16_t> packed(pixels.size());
    std::ranges::transform(pixels, packed.begin(), [](std::uint32_t pixel) {  // red is its lowest byte
      return static_cast<std::uint16_t>((pixel & 0xF8) << 8 | (pixel >> 5 & 0x7E0) | (pixel >> 19 & 0x1F));
    });
    glPixelStorei(GL_UNPACK_ALIGNMENT, 2);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, packed.data());
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
  } else {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
  }
  if (mipmaps) glGenerateMipmap(GL_TEXTURE_2D);
}

}  // namespace

TextureHeader::TextureHeader(std::string_view container)
    : format(formatOf(byteOf(container, kind) & 127)),
      cube(byteOf(container, kind) & 128),
      width(sizeOf(byteOf(container, widthExponent))),
      height(cube ? width : sizeOf(byteOf(container, heightExponent))) {}

std::string packTexture(std::span<const std::uint32_t> pixels, int width, int height) {
  const auto exponent = [](int size) {
    if (!std::has_single_bit(static_cast<unsigned>(size))) {
      throw std::runtime_error("a texture's sides have to be powers of two");
    }
    return static_cast<char>(std::countr_zero(static_cast<unsigned>(size)));
  };
  std::string container(TextureHeader::size, '\0');
  container[version] = '\xFF';
  container[widthExponent] = exponent(width);
  container[heightExponent] = exponent(height);
  return container + runtime::deflate({reinterpret_cast<const char*>(pixels.data()), pixels.size_bytes()});
}

ManagedTexture::ManagedTexture(ManagedContext3D& context, std::shared_ptr<const std::string> container)
    : ManagedTexture(context, TextureHeader(*container), container) {}

ManagedTexture::ManagedTexture(ManagedContext3D& context, const TextureHeader& header,
                               std::shared_ptr<const std::string> container)
    : Resource(context),
      format(header.format),
      cube(header.cube),
      width(header.width),
      height(header.height),
      fill_([header, container = std::move(container)] { fill(header, *container); }) {
  recover();
}

ManagedTexture::ManagedTexture(ManagedContext3D& context, runtime::PicturePtr picture, bool mipmaps,
                               TextureFormat format)
    : Resource(context),
      format(format),
      cube(false),
      width(picture->width()),
      height(picture->height()),
      fill_([picture = std::move(picture), mipmaps, format] { fill(*picture, mipmaps, format); }) {
  ASSERT(format < TextureFormat::COMPRESSED, "a picture isn't compressed here");
  recover();
}

ManagedTexture::~ManagedTexture() {
  if (native_ && makeCurrent()) glDeleteTextures(1, &native_);
}

void ManagedTexture::recover() {
  native_ = 0;
  if (!makeCurrent()) return;
  glGenTextures(1, &native_);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, native_);
  fill_();
}

}  // namespace gpu
