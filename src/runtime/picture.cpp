#include "runtime/picture.h"

#include <libdeflate.h>
#include <png.h>
#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <stdexcept>
#include <utility>

#include "runtime/file.h"
#include "runtime/graphics.h"
#include "runtime/log.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

// The largest accepted picture, in pixels. Without this limit, a small file that claims a huge size could use
// up the memory.
constexpr std::uint64_t largestArea = 4096 * 4096;
constexpr Picture::Pixel broken = 0xFFFF00FF;

std::uint32_t bigEndian(const std::uint8_t* bytes) {
  return std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

const std::uint8_t* bytesOf(const std::string& text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}

void checkSize(std::uint64_t width, std::uint64_t height, const std::string& name) {
  if (width * height > largestArea) throw std::runtime_error("picture too large: " + name);
}

// Returns whether the checksums of a PNG file are right. They are compared when the file is loaded, because
// its pixels are only decoded much later, when an error can't be reported any more.
bool intact(const std::string& png) {
  constexpr std::size_t signature = 8, lengthAndType = 8, checksum = 4;
  for (std::size_t at = signature; at + lengthAndType + checksum <= png.size();) {
    const std::uint8_t* chunk = bytesOf(png) + at;
    const std::size_t length = bigEndian(chunk);
    if (length > png.size() - at - lengthAndType - checksum) return false;
    const std::uint32_t sum = libdeflate_crc32(0, chunk + 4, length + 4);
    if (sum != bigEndian(chunk + lengthAndType + length)) return false;
    if (std::memcmp(chunk + 4, "IEND", 4) == 0) return true;
    at += lengthAndType + length + checksum;
  }
  return false;
}

struct Png : png_image {
  Png() : png_image{} { version = PNG_IMAGE_VERSION; }
  ~Png() { png_image_free(this); }
  Png(const Png&) = delete;
};

using Jpeg = std::unique_ptr<void, int (*)(tjhandle)>;

bool isJpeg(const std::string& bytes) { return bytes.starts_with("\xFF\xD8"); }

struct Size {
  int width = 0, height = 0;
  bool operator==(const Size&) const = default;
};

// Throws if the file isn't intact.
Size sizeOfPng(const std::string& bytes, const std::string& name) {
  Png header;
  if (!png_image_begin_read_from_memory(&header, bytes.data(), bytes.size()) || !intact(bytes)) {
    throw std::runtime_error("broken picture " + name);
  }
  checkSize(header.width, header.height, name);
  return {static_cast<int>(header.width), static_cast<int>(header.height)};
}

// Throws if the file is truncated, which it recognises by the missing end marker. Other faults are accepted,
// because cameras produce them, too.
Size sizeOfJpeg(const std::string& bytes, const std::string& name) {
  const Jpeg header(tjInitDecompress(), tjDestroy);
  Size size;
  int subsampling = 0, colors = 0;
  const auto end = bytes.rfind("\xFF\xD9");
  if (tjDecompressHeader3(header.get(), bytesOf(bytes), bytes.size(), &size.width, &size.height, &subsampling,
                          &colors) ||
      end == bytes.npos || bytes.find("\xFF\xDA", end) != bytes.npos) {
    throw std::runtime_error("broken picture " + name);
  }
  checkSize(size.width, size.height, name);
  return size;
}

Size sizeOf(const std::string& bytes, const std::string& name) {
  return isJpeg(bytes) ? sizeOfJpeg(bytes, name) : sizeOfPng(bytes, name);
}

// Adds each byte of a pixel separately.
Picture::Pixel sum(Picture::Pixel one, Picture::Pixel other) {
  constexpr Picture::Pixel low = 0x7F7F7F7F;
  return ((one & low) + (other & low)) ^ ((one ^ other) & ~low);
}

// Prefix sum: adds to each pixel all those before it.
void addUp(Picture::Pixel* line, std::size_t width) {
  constexpr Pixels none{};
  Pixels last = none;
  std::size_t x = 0;
  for (; x + 4 <= width; x += 4) {
    Pixels pixels = pixelsAt(line + x);
    pixels = sumOfBytes(pixels, __builtin_shufflevector(none, pixels, 3, 4, 5, 6));
    pixels = sumOfBytes(pixels, __builtin_shufflevector(none, pixels, 2, 3, 4, 5));
    pixels = sumOfBytes(pixels, last);
    std::memcpy(line + x, &pixels, sizeof pixels);
    last = __builtin_shufflevector(pixels, pixels, 3, 3, 3, 3);
  }
  Picture::Pixel* const rest = x > 0 ? line + x - 1 : line;
  std::partial_sum(rest, line + width, rest, sum);
}

// Decodes pictures in the form that `save` writes, in a third of libpng's time. Returns false for other
// forms.
bool unpackPlainPng(const std::string& bytes, Picture& picture) {
  constexpr std::size_t firstData = 33, lengthAndType = 8, checksum = 4, end = 12;
  constexpr std::string_view form("\x08\x06\0\0\0", 5);  // 8 bits per channel, with alpha, not interlaced
  if (bytes.compare(firstData - checksum - form.size(), form.size(), form) != 0) return false;
  std::string packed;
  std::size_t at = firstData;
  while (bytes.compare(at + 4, 4, "IDAT") == 0) {
    const std::size_t length = bigEndian(bytesOf(bytes) + at);
    packed.append(bytes, at + lengthAndType, length);
    at += lengthAndType + length + checksum;
  }
  if (at + end != bytes.size()) return false;  // the file has chunks that `save` doesn't write

  const std::size_t width = picture.width(), height = picture.height();
  const std::size_t size = (4 * width + 1) * height;
  const auto unpacked = std::make_unique_for_overwrite<char[]>(size);
  const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> unpacker(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  if (libdeflate_zlib_decompress(unpacker.get(), packed.data(), packed.size(), unpacked.get(), size,
                                 nullptr) != LIBDEFLATE_SUCCESS) {
    return false;
  }
  const char* from = unpacked.get();
  Picture::Pixel *line = picture.pixels(), *above = nullptr;
  for (std::size_t y = 0; y < height; ++y, above = std::exchange(line, line + width)) {
    const char way = *from++;
    std::memcpy(line, from, 4 * width);
    from += 4 * width;
    std::transform(line, line + width, line, redFirst);
    if (way == PNG_FILTER_VALUE_SUB) {
      addUp(line, width);
    } else if (way == PNG_FILTER_VALUE_UP) {
      if (above) std::transform(line, line + width, above, line, sum);
    } else if (way != PNG_FILTER_VALUE_NONE) {
      return false;
    }
  }
  return true;
}

void unpackPng(const std::string& bytes, Picture& picture) {
  if (unpackPlainPng(bytes, picture)) return;
  Png image;
  png_image_begin_read_from_memory(&image, bytes.data(), bytes.size());
  image.format = PNG_FORMAT_BGRA;
  if (!png_image_finish_read(&image, nullptr, picture.pixels(), 0, nullptr)) picture.fill(broken);
}

void unpackJpeg(const std::string& bytes, Picture& picture) {
  const Jpeg jpeg(tjInitDecompress(), tjDestroy);
  if (tjDecompress2(jpeg.get(), bytesOf(bytes), bytes.size(),
                    reinterpret_cast<std::uint8_t*>(picture.pixels()), picture.width(), 0, picture.height(),
                    TJPF_BGRA, TJFLAG_LIMITSCANS) &&
      tjGetErrorCode(jpeg.get()) == TJERR_FATAL) {
    picture.fill(broken);
  }
}

void unpack(const std::string& bytes, Picture& picture) {
  isJpeg(bytes) ? unpackJpeg(bytes, picture) : unpackPng(bytes, picture);
}

// Decodes a file that was loaded earlier. If it has been deleted, damaged or replaced by a picture of another
// size since then, the picture is filled with the placeholder colour.
void unpackFile(const std::filesystem::path& file, Picture& picture) {
  try {
    const std::string bytes = readFile(file);
    const bool fits = sizeOf(bytes, file) == Size{picture.width(), picture.height()};
    fits ? unpack(bytes, picture) : picture.fill(broken);
  } catch (const std::runtime_error&) {
    picture.fill(broken);
  }
}

Picture::Pixel over(Picture::Pixel above, Picture::Pixel below) {
  const unsigned aboveShare = (above >> 24) * 255, belowShare = (below >> 24) * (255 - (above >> 24));
  const unsigned sum = aboveShare + belowShare;
  if (sum == 0) return 0;
  Picture::Pixel result = (sum + 127) / 255 << 24;
  for (int shift = 0; shift < 24; shift += 8) {
    const unsigned mixed = (above >> shift & 255) * aboveShare + (below >> shift & 255) * belowShare;
    result |= (mixed + sum / 2) / sum << shift;
  }
  return result;
}

// The source pixels that make up one pixel of a scaled picture along one axis, and their shares.
struct Mix {
  int first;
  std::vector<float> shares;
};

std::vector<Mix> mixes(int from, int to) {
  const double step = static_cast<double>(from) / to, reach = std::max(1.0, step);
  std::vector<Mix> result(to);
  for (int i = 0; i < to; ++i) {
    const double center = (i + 0.5) * step - 0.5;
    Mix& mix = result[i];
    mix.first = std::max(0, static_cast<int>(std::ceil(center - reach)));
    const int last = std::min(from - 1, static_cast<int>(std::floor(center + reach)));
    float sum = 0;
    for (int source = mix.first; source <= last; ++source) {
      mix.shares.push_back(static_cast<float>(std::max(0.0, 1 - std::abs(source - center) / reach)));
      sum += mix.shares.back();
    }
    for (float& share : mix.shares) share /= sum;
  }
  return result;
}

}  // namespace

Picture::Picture(int width, int height, Pixel fill) : width_(width), height_(height) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
  pixels_.assign(static_cast<std::size_t>(width) * height, fill);
}

Picture::Picture(int width, int height, Paint paint, bool paintsAgain)
    : width_(width), height_(height), paint_(std::move(paint)), paintsAgain_(paintsAgain) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
}

// Most pictures of a battle are never shown, and the others are only needed until they are copied to the
// graphics memory. So the file is read again when its pixels are needed, and takes no memory until then.
PicturePtr Picture::load(const std::filesystem::path& file) {
  const Size size = sizeOf(readFile(file), file);
  const auto paint = [file](Picture& picture) { unpackFile(file, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, true);
}

PicturePtr Picture::decode(std::string bytes, const std::string& name) {
  const Size size = sizeOf(bytes, name);
  const auto paint = [bytes = std::move(bytes)](Picture& picture) { unpack(bytes, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, true);
}

// Only uses the PNG filters that store each pixel's difference to the one beside or above it. They are the
// fastest to decode, and files of drawings don't get larger.
void Picture::save(const std::filesystem::path& png) const {
  const Pixel* line = pixels();
  std::string bytes;
  png_struct* writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_info* info = png_create_info_struct(writer);
  if (setjmp(png_jmpbuf(writer))) {
    png_destroy_write_struct(&writer, &info);
    throw std::runtime_error("cannot write picture " + png.string());
  }
  png_set_write_fn(
      writer, &bytes,
      [](png_struct* writer, std::uint8_t* more, std::size_t size) {
        static_cast<std::string*>(png_get_io_ptr(writer))->append(reinterpret_cast<char*>(more), size);
      },
      nullptr);
  png_set_IHDR(writer, info, width_, height_, 8, PNG_COLOR_TYPE_RGBA, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_filter(writer, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB | PNG_FILTER_UP);
  png_set_bgr(writer);
  png_write_info(writer, info);
  for (int y = 0; y < height_; ++y, line += width_) {
    png_write_row(writer, reinterpret_cast<const std::uint8_t*>(line));
  }
  png_write_end(writer, info);
  png_destroy_write_struct(&writer, &info);
  writeFile(png, bytes);
}

std::string Picture::encodeJpeg(int quality) const {
  const Jpeg jpeg(tjInitCompress(), tjDestroy);
  std::uint8_t* bytes = nullptr;
  unsigned long size = 0;
  const int failed = tjCompress2(jpeg.get(), reinterpret_cast<const std::uint8_t*>(pixels()), width_, 0,
                                 height_, TJPF_BGRX, &bytes, &size, TJSAMP_420, quality, 0);
  const std::unique_ptr<std::uint8_t, void (*)(std::uint8_t*)> owner(bytes, tjFree);
  if (failed)
    throw std::runtime_error(std::string("cannot write a picture as JPEG: ") + tjGetErrorStr2(jpeg.get()));
  return std::string(reinterpret_cast<const char*>(bytes), size);
}

Picture::Pixel Picture::pixel(int x, int y) const {
  if (x < 0 || y < 0 || x >= width_ || y >= height_) return 0;
  return pixels()[static_cast<std::size_t>(y) * width_ + x];
}

// Computes the pixels if that hasn't been done yet. If it fails, for example because memory is short, the
// next call tries again.
const Picture::Pixel* Picture::pixels() const {
  if (paint_ && pixels_.empty()) {
    pixels_.assign(static_cast<std::size_t>(width_) * height_, 0);
    Paint paint = std::exchange(paint_, nullptr);
    try {
      paint(const_cast<Picture&>(*this));
    } catch (...) {
      paint_ = std::move(paint);
      freePixels();
      throw;
    }
    if (paintsAgain_) paint_ = std::move(paint);
  }
  return pixels_.data();
}

Picture::Pixel* Picture::pixels() {
  std::as_const(*this).pixels();
  paint_ = nullptr;  // the caller may change the pixels, so they mustn't be painted again
  return pixels_.data();
}

void Picture::freePixels() const {
  if (paint_) std::vector<Pixel>().swap(pixels_);
}

void Picture::fill(Pixel color) { fill(0, 0, width_, height_, color); }

void Picture::fill(int x, int y, int width, int height, Pixel color) {
  const int left = std::max(0, x), right = std::min(width_, x + width);
  for (int row = std::max(0, y); row < std::min(height_, y + height); ++row) {
    Pixel* line = pixels() + static_cast<std::size_t>(row) * width_;
    if (left < right) std::fill(line + left, line + right, color);
  }
}

void Picture::copy(const Picture& source, int x, int y) {
  const int left = std::max(0, x), right = std::min(width_, x + source.width_);
  if (left >= right) return;
  for (int row = std::max(0, y); row < std::min(height_, y + source.height_); ++row) {
    const Pixel* from = source.pixels() + static_cast<std::size_t>(row - y) * source.width_ + (left - x);
    std::copy_n(from, right - left, pixels() + static_cast<std::size_t>(row) * width_ + left);
  }
}

void Picture::draw(const Picture& source, int x, int y) {
  const int left = std::max(0, x), right = std::min(width_, x + source.width_);
  for (int row = std::max(0, y); row < std::min(height_, y + source.height_); ++row) {
    const Pixel* from = source.pixels() + static_cast<std::size_t>(row - y) * source.width_;
    Pixel* to = pixels() + static_cast<std::size_t>(row) * width_;
    for (int column = left; column < right; ++column) to[column] = over(from[column - x], to[column]);
  }
}

PicturePtr Picture::scaled(int width, int height) const {
  auto result = std::make_shared<Picture>(width, height);
  if (width_ == 0 || height_ == 0) return result;

  // Colours are weighted by alpha, so that transparent pixels don't tint their neighbours.
  struct Sum {
    float alpha = 0, red = 0, green = 0, blue = 0;
    void add(const Sum& other, float share) {
      alpha += other.alpha * share, red += other.red * share;
      green += other.green * share, blue += other.blue * share;
    }
  };
  const auto columns = mixes(width_, width);
  std::vector<Sum> narrow(static_cast<std::size_t>(width) * height_);
  const Pixel* source = pixels();
  for (int y = 0; y < height_; ++y, source += width_) {
    for (int x = 0; x < width; ++x) {
      Sum& sum = narrow[static_cast<std::size_t>(y) * width + x];
      for (std::size_t i = 0; i < columns[x].shares.size(); ++i) {
        const Pixel pixel = source[columns[x].first + i];
        const float alpha = pixel >> 24;
        sum.add({1, static_cast<float>(pixel >> 16 & 255), static_cast<float>(pixel >> 8 & 255),
                 static_cast<float>(pixel & 255)},
                alpha * columns[x].shares[i]);
      }
    }
  }
  const auto rows = mixes(height_, height);
  Pixel* target = result->pixels();
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      Sum sum;
      for (std::size_t i = 0; i < rows[y].shares.size(); ++i) {
        sum.add(narrow[(rows[y].first + i) * width + x], rows[y].shares[i]);
      }
      const auto channel = [&](float value) { return static_cast<Pixel>(value / sum.alpha + 0.5f); };
      const auto alpha = static_cast<Pixel>(sum.alpha + 0.5f);
      *target++ =
          alpha == 0 ? 0 : alpha << 24 | channel(sum.red) << 16 | channel(sum.green) << 8 | channel(sum.blue);
    }
  }
  return result;
}

PicturePtr Picture::mirrored() const {
  auto result = std::make_shared<Picture>(width_, height_);
  for (int y = 0; y < height_; ++y) {
    const Pixel* line = pixels() + static_cast<std::size_t>(y) * width_;
    std::reverse_copy(line, line + width_, result->pixels() + static_cast<std::size_t>(y) * width_);
  }
  return result;
}

}  // namespace runtime
