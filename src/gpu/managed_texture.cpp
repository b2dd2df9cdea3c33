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

// Number of unpacked bytes in each zlib stream of a container; the last stream contains the rest. Unpacking
// stream by stream takes no longer than unpacking everything at once. Each stream contains whole rows, since
// a row has at most 2^15 bytes.
static constexpr std::size_t streamSize = 1 << 19;

// Unpacks a container's pixels, one stream after another.
class PackedPixels {
 public:
  explicit PackedPixels(std::string_view container)
      : packed_(container.substr(TextureHeader::size)), left_(TextureHeader(container).numBytes()) {}

  std::size_t left() const { return left_; }
  std::size_t next() const { return std::min(left_, streamSize); }  // bytes in the next stream
  void unpack(char* to) {
    packed_.remove_prefix(runtime::inflate(packed_, std::span(to, next())));
    left_ -= next();
  }

 private:
  std::string_view packed_;
  std::size_t left_;
};

namespace {

// Offsets in the header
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
  const std::string pixels = unpackTexture(container);
  const std::size_t sides = cube ? 6 : 1, sideSize = pixels.size() / sides;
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
    // Red is the pixel's lowest byte.
    std::ranges::transform(pixels, packed.begin(), [](std::uint32_t pixel) {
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

std::size_t TextureHeader::numBytes() const {
  const std::size_t blocks = std::size_t(width + 3) / 4 * (std::size_t(height + 3) / 4);
  return (cube ? 6 : 1) * (format == TextureFormat::BGRA8888     ? std::size_t{4} * width * height
                           : format == TextureFormat::COMPRESSED ? 8 * blocks
                                                                 : 16 * blocks);
}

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
  const std::string_view bytes(reinterpret_cast<const char*>(pixels.data()), pixels.size_bytes());
  for (std::size_t at = 0; at < bytes.size(); at += streamSize) {
    container += runtime::deflate(bytes.substr(at, streamSize));
  }
  return container;
}

std::string unpackTexture(std::string_view container) {
  PackedPixels packed(container);
  // Grows step by step, since a broken header may claim far more pixels than the file contains.
  std::string pixels;
  while (packed.left() > 0) {
    const std::size_t size = pixels.size();
    pixels.resize(size + packed.next());
    packed.unpack(pixels.data() + size);
  }
  return pixels;
}

// Unpacks a container's pixels into a texture, in steps.
class ManagedTexture::Rows {
 public:
  Rows(const TextureHeader& header, std::shared_ptr<const std::string> container)
      : header_(header), container_(std::move(container)), packed_(*container_) {
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, header.width, header.height);
  }

  bool areDone() const { return packed_.left() == 0; }
  void fill(std::size_t bytes) {  // fills the bound texture
    const auto pixels = std::make_unique_for_overwrite<char[]>(packed_.next());
    for (std::size_t filled = 0; filled < bytes && !areDone();) {
      const std::size_t size = packed_.next();
      packed_.unpack(pixels.get());
      const int rows = static_cast<int>(size / (std::size_t{4} * header_.width));
      glTexSubImage2D(GL_TEXTURE_2D, 0, 0, row_, header_.width, rows, GL_RGBA, GL_UNSIGNED_BYTE,
                      pixels.get());
      row_ += rows;
      filled += size;
    }
  }

 private:
  const TextureHeader header_;
  const std::shared_ptr<const std::string> container_;
  PackedPixels packed_;
  int row_ = 0;
};

ManagedTexture::ManagedTexture(ManagedContext3D& context, std::shared_ptr<const std::string> container,
                               Filling filling)
    : ManagedTexture(context, TextureHeader(*container), container, filling) {}

ManagedTexture::ManagedTexture(ManagedContext3D& context, const TextureHeader& header,
                               std::shared_ptr<const std::string> container, Filling filling)
    : Resource(context),
      format(header.format),
      cube(header.cube),
      width(header.width),
      height(header.height),
      fill_([header, container] { fill(header, *container); }) {
  if (filling == atOnce || format != TextureFormat::BGRA8888 || cube) {
    recover();
  } else if (makeCurrent()) {
    makeNative();
    rows_ = std::make_unique<Rows>(header, std::move(container));
  }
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
  rows_.reset();
  if (!makeCurrent()) return;
  makeNative();
  fill_();
}

void ManagedTexture::makeNative() {
  glGenTextures(1, &native_);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, native_);
}

bool ManagedTexture::fillMore(std::size_t bytes) {
  if (!rows_ || !makeCurrent()) return true;
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, native_);
  rows_->fill(bytes);
  if (rows_->areDone()) rows_.reset();
  return false;
}

}  // namespace gpu
