#include "gpu/managed_texture.h"

#include <GLES3/gl3.h>

#include <algorithm>
#include <bit>
#include <vector>

#include "gpu/managed_context.h"
#include "runtime/lists.h"
#include "runtime/log.h"
#include "runtime/pixels.h"

namespace gpu {

namespace {

// Returns OpenGL's constant for a format.
unsigned glFormatOf(TextureFormat format) {
  constexpr unsigned glFormats[]{GL_RGBA8, GL_RGBA4, GL_RGB565, GL_COMPRESSED_RGB8_ETC2,
                                 GL_COMPRESSED_RGBA8_ETC2_EAC};
  static_assert(runtime::goesUpTo(glFormats, TextureFormat::COMPRESSEDALPHA));
  return glFormats[static_cast<std::size_t>(format)];
}

// Fills the bound texture with the pixels of a container.
void uploadContainer(const TextureHeader& header, std::string_view container) {
  const auto& [format, cube, width, height] = header;
  const std::string pixels = unpackTexture(container);
  const std::size_t sides = cube ? 6 : 1;
  const std::size_t sideSize = pixels.size() / sides;  // in bytes
  const unsigned glFormat = glFormatOf(format);
  glTexStorage2D(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, /*levels=*/1, glFormat, width, height);
  for (std::size_t side = 0; side < sides; ++side) {
    const unsigned target = cube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + side : GL_TEXTURE_2D;
    const char* sidePixels = pixels.data() + side * sideSize;
    if (format == TextureFormat::BGRA8888) {
      glTexSubImage2D(target, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, sidePixels);
    } else {
      glCompressedTexSubImage2D(target, 0, 0, 0, width, height, glFormat, static_cast<int>(sideSize),
                                sidePixels);
    }
  }
}

// Returns the picture's pixels as textures need them: red is the lowest byte, and colours are multiplied by
// alpha.
std::vector<std::uint32_t> premultipliedRgba(const runtime::Picture& picture) {
  const std::size_t numPixels = static_cast<std::size_t>(picture.width()) * picture.height();
  const runtime::Picture::Pixel* source = picture.pixels();
  std::vector<std::uint32_t> pixels(numPixels);
  for (std::size_t i = 0; i < numPixels; ++i) {
    pixels[i] = runtime::swapRedAndBlue(runtime::premultiplied(source[i]));
  }
  return pixels;
}

// Reduces pixels, whose lowest byte is red, to 5 bits of red, 6 of green and 5 of blue.
std::vector<std::uint16_t> toRgb565(const std::vector<std::uint32_t>& pixels) {
  std::vector<std::uint16_t> reduced(pixels.size());
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    // The upper bits of each colour's byte
    const std::uint32_t red = pixels[i] >> 3 & 31;
    const std::uint32_t green = pixels[i] >> 10 & 63;
    const std::uint32_t blue = pixels[i] >> 19 & 31;
    reduced[i] = static_cast<std::uint16_t>(red << 11 | green << 5 | blue);
  }
  return reduced;
}

// Fills the bound texture with a picture.
void uploadPicture(const runtime::Picture& picture, bool mipmaps, TextureFormat format) {
  const int width = picture.width();
  const int height = picture.height();
  int levels = 1;
  if (mipmaps) {  // each level has half the size of the previous one, down to a single pixel
    const auto largerSide = static_cast<unsigned>(std::max(width, height));
    levels = std::bit_width(largerSide);
  }
  glTexStorage2D(GL_TEXTURE_2D, levels, glFormatOf(format), width, height);

  const std::vector<std::uint32_t> pixels = premultipliedRgba(picture);
  if (format == TextureFormat::BGR565) {
    const std::vector<std::uint16_t> reduced = toRgb565(pixels);
    glPixelStorei(GL_UNPACK_ALIGNMENT, sizeof(std::uint16_t));  // rows follow each other without gaps
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, reduced.data());
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);  // OpenGL's default
  } else {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
  }
  if (mipmaps) glGenerateMipmap(GL_TEXTURE_2D);
}

}  // namespace

// Unpacks a container's pixels into the bound texture, in steps.
class ManagedTexture::PartialUpload {
 public:
  PartialUpload(const TextureHeader& header, std::shared_ptr<const std::string> container)
      : header_(header), container_(std::move(container)), packed_(header, *container_) {
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, header.width, header.height);
  }

  bool isDone() const { return packed_.bytesLeft() == 0; }
  // Unpacks whole streams until the texture has received at least `minBytes`.
  void uploadMore(std::size_t minBytes) {
    // The next stream is the longest of those that are left, so all of them fit into this buffer.
    const auto pixels = std::make_unique_for_overwrite<char[]>(packed_.nextStreamSize());
    std::size_t uploadedBytes = 0;
    while (uploadedBytes < minBytes && !isDone()) {
      const std::size_t size = packed_.nextStreamSize();
      packed_.unpackNextStream(pixels.get());
      const std::size_t rowSize = std::size_t{4} * header_.width;
      const int rows = static_cast<int>(size / rowSize);  // without remainder, see PackedPixels
      glTexSubImage2D(GL_TEXTURE_2D, 0, 0, uploadedRows_, header_.width, rows, GL_RGBA, GL_UNSIGNED_BYTE,
                      pixels.get());
      uploadedRows_ += rows;
      uploadedBytes += size;
    }
  }

 private:
  const TextureHeader header_;
  const std::shared_ptr<const std::string> container_;
  PackedPixels packed_;
  int uploadedRows_ = 0;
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
      uploadSource_([header, container] { uploadContainer(header, *container); }) {
  const bool canBeFilledBySteps = format == TextureFormat::BGRA8888 && !cube;
  if (filling == atOnce || !canBeFilledBySteps) {
    recover();  // creates and fills the texture
  } else if (makeCurrent()) {
    createAndBind();
    partialUpload_ = std::make_unique<PartialUpload>(header, std::move(container));
  }
}

ManagedTexture::ManagedTexture(ManagedContext3D& context, runtime::PicturePtr picture, bool mipmaps,
                               TextureFormat format)
    : Resource(context),
      format(format),
      cube(false),
      width(picture->width()),
      height(picture->height()),
      uploadSource_(
          [picture = std::move(picture), mipmaps, format] { uploadPicture(*picture, mipmaps, format); }) {
  ASSERT(format < TextureFormat::COMPRESSED, "a picture isn't compressed here");
  recover();  // creates and fills the texture
}

ManagedTexture::~ManagedTexture() {
  if (glName_ && makeCurrent()) glDeleteTextures(1, &glName_);
}

// Called when the texture is created, and after the device was lost and replaced.
void ManagedTexture::recover() {
  glName_ = 0;  // an old name was lost with its context
  partialUpload_.reset();
  if (!makeCurrent()) return;
  createAndBind();
  uploadSource_();
}

// Creates an empty texture. OpenGL's next calls refer to it.
void ManagedTexture::createAndBind() {
  glGenTextures(1, &glName_);
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, glName_);
}

bool ManagedTexture::isComplete() const { return !partialUpload_ || context_.isLost(); }

void ManagedTexture::fillMore(std::size_t bytes) {
  if (isComplete()) return;
  makeCurrent();
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, glName_);
  partialUpload_->uploadMore(bytes);
  if (partialUpload_->isDone()) partialUpload_.reset();
}

}  // namespace gpu
