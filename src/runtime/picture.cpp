#include "runtime/picture.h"

#include <libdeflate.h>
#include <png.h>
#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "runtime/file.h"
#include "runtime/graphics.h"
#include "runtime/log.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

// In pixels. Without this limit, a small file that claims a huge size could use up the memory.
constexpr std::uint64_t largestArea = 4096 * 4096;
constexpr Picture::Pixel placeholderColor = 0xFFFF00FF;

// A chunk of a PNG file consists of its length, its type, its content and a checksum.
constexpr std::size_t pngSignatureSize = 8, chunkLengthSize = 4, chunkTypeSize = 4, checksumSize = 4;
constexpr std::size_t chunkHeaderSize = chunkLengthSize + chunkTypeSize;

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
bool hasRightChecksums(const std::string& png) {
  std::size_t position = pngSignatureSize;
  while (position + chunkHeaderSize + checksumSize <= png.size()) {
    const std::uint8_t* chunk = bytesOf(png) + position;
    const std::uint8_t* type = chunk + chunkLengthSize;
    const std::size_t length = bigEndian(chunk);
    const std::size_t spaceForContent = png.size() - position - chunkHeaderSize - checksumSize;
    const bool isTruncated = length > spaceForContent;
    if (isTruncated) return false;

    const std::uint32_t checksum = libdeflate_crc32(0, type, chunkTypeSize + length);
    const std::uint32_t storedChecksum = bigEndian(chunk + chunkHeaderSize + length);
    if (checksum != storedChecksum) return false;

    const bool isEnd = std::memcmp(type, "IEND", chunkTypeSize) == 0;
    if (isEnd) return true;
    position += chunkHeaderSize + length + checksumSize;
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
  const bool isPng = png_image_begin_read_from_memory(&header, bytes.data(), bytes.size());
  if (!isPng || !hasRightChecksums(bytes)) throw std::runtime_error("broken picture " + name);
  checkSize(header.width, header.height, name);
  return {static_cast<int>(header.width), static_cast<int>(header.height)};
}

// Throws if the file is truncated, which it recognises by the missing end marker. Other faults are accepted,
// because cameras produce them, too.
Size sizeOfJpeg(const std::string& bytes, const std::string& name) {
  const Jpeg header(tjInitDecompress(), tjDestroy);
  Size size;
  int subsampling = 0;
  int colors = 0;
  const int status = tjDecompressHeader3(header.get(), bytesOf(bytes), bytes.size(), &size.width,
                                         &size.height, &subsampling, &colors);
  const bool isReadable = status == 0;

  constexpr std::string_view endMarker = "\xFF\xD9";
  constexpr std::string_view pixelsMarker = "\xFF\xDA";
  const std::size_t end = bytes.rfind(endMarker);
  // The end marker of a thumbnail is followed by the pixels of the picture itself.
  const bool isTruncated = end == bytes.npos || bytes.find(pixelsMarker, end) != bytes.npos;
  if (!isReadable || isTruncated) throw std::runtime_error("broken picture " + name);
  checkSize(size.width, size.height, name);
  return size;
}

Size sizeOf(const std::string& bytes, const std::string& name) {
  return isJpeg(bytes) ? sizeOfJpeg(bytes, name) : sizeOfPng(bytes, name);
}

// Adds two pixels byte by byte. The sum of two bytes never changes the next byte, even if it is above 255.
Picture::Pixel addBytes(Picture::Pixel one, Picture::Pixel other) {
  constexpr Picture::Pixel lowBits = 0x7F7F7F7F;  // all but the highest bit of each byte
  const Picture::Pixel sumOfLowBits = (one & lowBits) + (other & lowBits);  // stays within each byte
  const Picture::Pixel highestBits = (one ^ other) & ~lowBits;              // added without a carry
  return sumOfLowBits ^ highestBits;
}

// Moves four pixels to later places: (p0, p1, p2, p3) becomes (0, p0, p1, p2) if the distance is 1.
template <int distance>
Pixels movedBy(Pixels pixels) {
  constexpr Pixels zeros{};  // the indexes 0 to 3 refer to these, and 4 to 7 to the pixels
  return __builtin_shufflevector(zeros, pixels, 4 - distance, 5 - distance, 6 - distance, 7 - distance);
}

// Prefix sum: adds to each pixel all those before it, so that 1, 2, 3, 4 becomes 1, 3, 6, 10.
void toPrefixSum(Picture::Pixel* line, std::size_t width) {
  Pixels sumBefore{};  // each element is the sum of all pixels before x
  std::size_t x = 0;
  for (; x + 4 <= width; x += 4) {
    Pixels sums = fourPixelsAt(line + x);       // a, b, c, d
    sums = sumOfBytes(sums, movedBy<1>(sums));  // a, a+b, b+c, c+d
    sums = sumOfBytes(sums, movedBy<2>(sums));  // a, a+b, a+b+c, a+b+c+d
    sums = sumOfBytes(sums, sumBefore);
    std::memcpy(line + x, &sums, sizeof sums);
    sumBefore = __builtin_shufflevector(sums, sums, 3, 3, 3, 3);  // the last sum, four times
  }
  Picture::Pixel sum = sumBefore[0];
  for (; x < width; ++x) {  // the last pixels, if the width isn't a multiple of four
    sum = addBytes(sum, line[x]);
    line[x] = sum;
  }
}

// Returns the compressed rows of a file in the form that `save` writes, or "" for other forms. `sizeOfPng`
// has already checked that all chunks are intact.
std::string rowsOfSavedPng(const std::string& bytes) {
  // After the signature, the chunk IHDR begins with the width and height (8 bytes), followed by the format.
  constexpr std::size_t formatPosition = pngSignatureSize + chunkHeaderSize + 8;
  constexpr std::string_view savedFormat("\x08\x06\0\0\0", 5);  // 8 bits per channel, alpha, not interlaced
  if (bytes.compare(formatPosition, savedFormat.size(), savedFormat) != 0) return "";

  // The next chunks, called IDAT, contain the rows. Only an empty chunk may follow, which marks the end.
  std::string rows;
  std::size_t position = formatPosition + savedFormat.size() + checksumSize;
  while (bytes.compare(position + chunkLengthSize, chunkTypeSize, "IDAT") == 0) {
    const std::size_t length = bigEndian(bytesOf(bytes) + position);
    rows.append(bytes, position + chunkHeaderSize, length);
    position += chunkHeaderSize + length + checksumSize;
  }
  constexpr std::size_t emptyChunkSize = chunkHeaderSize + checksumSize;
  const bool hasOtherChunks = position + emptyChunkSize != bytes.size();
  if (hasOtherChunks) return "";
  return rows;
}

// Reverses the filter of a PNG row, which has stored each pixel as its difference to another one. Returns
// false for filters that `save` doesn't use. `lineAbove` is null for the first row.
bool reverseFilter(char filter, Picture::Pixel* line, std::size_t width, const Picture::Pixel* lineAbove) {
  if (filter == PNG_FILTER_VALUE_SUB) {
    toPrefixSum(line, width);
  } else if (filter == PNG_FILTER_VALUE_UP) {
    if (lineAbove) std::transform(line, line + width, lineAbove, line, addBytes);
  } else if (filter != PNG_FILTER_VALUE_NONE) {
    return false;
  }
  return true;
}

// Decompresses data of a known size. Returns null if the data is broken or has another size.
std::unique_ptr<char[]> decompressed(const std::string& packed, std::size_t size) {
  auto result = std::make_unique_for_overwrite<char[]>(size);
  const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> unpacker(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  const auto status = libdeflate_zlib_decompress(unpacker.get(), packed.data(), packed.size(), result.get(),
                                                 size, /*actual size=*/nullptr);
  if (status != LIBDEFLATE_SUCCESS) return nullptr;
  return result;
}

// Decodes files in the form that `save` writes, in a third of libpng's time. Returns false for other forms.
bool unpackSavedPng(const std::string& bytes, Picture& picture) {
  const std::string packedRows = rowsOfSavedPng(bytes);
  if (packedRows.empty()) return false;

  const std::size_t width = picture.width();
  const std::size_t height = picture.height();
  const std::size_t rowSize = 1 + sizeof(Picture::Pixel) * width;  // the filter's number, then the pixels
  const std::unique_ptr<char[]> rows = decompressed(packedRows, rowSize * height);
  if (!rows) return false;

  Picture::Pixel* line = picture.pixels();
  Picture::Pixel* lineAbove = nullptr;
  for (std::size_t y = 0; y < height; ++y) {
    const char* row = rows.get() + y * rowSize;
    const char filter = row[0];
    std::memcpy(line, row + 1, sizeof(Picture::Pixel) * width);
    // PNG files store red first, pictures blue. This may precede the filter, which treats all channels alike.
    std::transform(line, line + width, line, swapRedAndBlue);
    const bool isFilterSupported = reverseFilter(filter, line, width, lineAbove);
    if (!isFilterSupported) return false;
    lineAbove = line;
    line += width;
  }
  return true;
}

// Decodes a PNG file into the picture. If the file is broken, fills it with the placeholder colour.
void unpackPng(const std::string& bytes, Picture& picture) {
  const bool isUnpacked = unpackSavedPng(bytes, picture);  // faster than libpng
  if (isUnpacked) return;

  Png image;
  png_image_begin_read_from_memory(&image, bytes.data(), bytes.size());
  image.format = PNG_FORMAT_BGRA;
  const bool isRead = png_image_finish_read(&image, /*background=*/nullptr, picture.pixels(),
                                            /*row stride=*/0, /*colormap=*/nullptr);
  if (!isRead) picture.fill(placeholderColor);
}

// Decodes a JPEG file into the picture. If the file is broken, the picture contains the part that could be
// decoded, or the placeholder colour.
void unpackJpeg(const std::string& bytes, Picture& picture) {
  const Jpeg jpeg(tjInitDecompress(), tjDestroy);
  auto* target = reinterpret_cast<std::uint8_t*>(picture.pixels());
  const int status = tjDecompress2(jpeg.get(), bytesOf(bytes), bytes.size(), target, picture.width(),
                                   /*pitch=*/0, picture.height(), TJPF_BGRA, TJFLAG_LIMITSCANS);
  const bool hasFaults = status != 0;
  if (hasFaults && tjGetErrorCode(jpeg.get()) == TJERR_FATAL) picture.fill(placeholderColor);
}

void unpack(const std::string& bytes, Picture& picture) {
  if (isJpeg(bytes)) {
    unpackJpeg(bytes, picture);
  } else {
    unpackPng(bytes, picture);
  }
}

// Decodes a file that was loaded earlier. If it has been deleted, damaged or replaced by a picture of another
// size since then, the picture is filled with the placeholder colour.
void unpackFile(const std::filesystem::path& file, Picture& picture) {
  try {
    const std::string bytes = readFile(file);
    const bool hasSameSize = sizeOf(bytes, file) == Size{picture.width(), picture.height()};
    if (hasSameSize) return unpack(bytes, picture);
  } catch (const std::runtime_error&) {  // handled like another size
  }
  picture.fill(placeholderColor);
}

// Blends two pixels.
Picture::Pixel over(Picture::Pixel above, Picture::Pixel below) {
  const unsigned aboveAlpha = above >> 24;
  const unsigned belowAlpha = below >> 24;
  // The shares of both colours in the result. Their sum is 255 times the resulting alpha.
  const unsigned aboveWeight = aboveAlpha * 255;
  const unsigned belowWeight = belowAlpha * (255 - aboveAlpha);
  const unsigned weight = aboveWeight + belowWeight;
  if (weight == 0) return 0;

  const unsigned alpha = (weight + 127) / 255;  // rounded
  Picture::Pixel result = alpha << 24;
  for (int shift = 0; shift < 24; shift += 8) {  // blue, green, red
    const unsigned aboveChannel = (above >> shift) & 255;
    const unsigned belowChannel = (below >> shift) & 255;
    const unsigned sum = aboveChannel * aboveWeight + belowChannel * belowWeight;
    const unsigned average = (sum + weight / 2) / weight;  // rounded
    result |= average << shift;
  }
  return result;
}

// The source pixels that make up one pixel of a scaled picture along one axis, and their shares.
struct Mix {
  int firstSource;
  std::vector<float> shares;
};

// Mixes the old pixels within `reach` of `center`. The nearer a pixel is, the larger its share.
Mix mixAround(double center, double reach, int oldSize) {
  const int first = std::max(0, static_cast<int>(std::ceil(center - reach)));
  const int last = std::min(oldSize - 1, static_cast<int>(std::floor(center + reach)));
  Mix mix{.firstSource = first, .shares = {}};
  float sum = 0;
  for (int pixel = first; pixel <= last; ++pixel) {
    const double distance = std::abs(pixel - center);
    const double share = std::max(0.0, 1 - distance / reach);
    mix.shares.push_back(static_cast<float>(share));
    sum += mix.shares.back();
  }
  for (float& share : mix.shares) share /= sum;  // so that they add up to 1
  return mix;
}

// For scaling a picture's width or height: returns how each new pixel is mixed from old ones.
std::vector<Mix> mixesFor(int oldSize, int newSize) {
  const double oldPixelsPerNewOne = static_cast<double>(oldSize) / newSize;
  // Enlarged pictures need at least 1, so that each new pixel reaches the nearest old ones.
  const double reach = std::max(1.0, oldPixelsPerNewOne);
  std::vector<Mix> mixes;
  mixes.reserve(newSize);
  for (int i = 0; i < newSize; ++i) {
    // The new pixel's centre, measured so that the old pixels' centres are at 0, 1, 2 and so on
    const double center = (i + 0.5) * oldPixelsPerNewOne - 0.5;
    mixes.push_back(mixAround(center, reach, oldSize));
  }
  return mixes;
}

// A sum of colours, weighted by alpha, so that transparent pixels don't tint their neighbours.
struct ColorSum {
  float alpha = 0, red = 0, green = 0, blue = 0;

  // Adds this share of another sum.
  void add(const ColorSum& other, float share) {
    alpha += other.alpha * share;
    red += other.red * share;
    green += other.green * share;
    blue += other.blue * share;
  }
  // Adds this share of a pixel. The more opaque the pixel is, the more its colour counts.
  void add(Picture::Pixel pixel, float share) {
    const auto channel = [pixel](int shift) { return static_cast<float>((pixel >> shift) & 255); };
    const float weight = channel(24) * share;  // alpha times share
    alpha += weight;
    red += channel(16) * weight;
    green += channel(8) * weight;
    blue += channel(0) * weight;
  }
  // Returns the average colour. The colours were multiplied by alpha when they were added.
  Picture::Pixel toPixel() const {
    const auto roundedAlpha = static_cast<Picture::Pixel>(alpha + 0.5f);
    if (roundedAlpha == 0) return 0;
    const auto channel = [this](float sum) {
      const float average = sum / alpha;
      return static_cast<Picture::Pixel>(average + 0.5f);  // rounded
    };
    return roundedAlpha << 24 | channel(red) << 16 | channel(green) << 8 | channel(blue);
  }
};

// Scales only the width. The result has as many rows as the picture, one after the other.
std::vector<ColorSum> scaledToWidth(const Picture& picture, int width) {
  const std::vector<Mix> columns = mixesFor(picture.width(), width);
  std::vector<ColorSum> result(static_cast<std::size_t>(width) * picture.height());
  const Picture::Pixel* line = picture.pixels();
  ColorSum* sum = result.data();
  for (int y = 0; y < picture.height(); ++y) {
    for (const Mix& column : columns) {
      for (std::size_t i = 0; i < column.shares.size(); ++i) {
        sum->add(line[column.firstSource + i], column.shares[i]);
      }
      ++sum;
    }
    line += picture.width();
  }
  return result;
}

// Called by libpng with each piece of a file that is written. Appends it to the string that was passed to
// png_set_write_fn.
void appendBytes(png_struct* writer, std::uint8_t* newBytes, std::size_t size) {
  auto* bytes = static_cast<std::string*>(png_get_io_ptr(writer));
  bytes->append(reinterpret_cast<char*>(newBytes), size);
}

}  // namespace

Picture::Picture(int width, int height, Pixel fill) : width_(width), height_(height) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
  pixels_.assign(static_cast<std::size_t>(width) * height, fill);
}

Picture::Picture(int width, int height, Paint paint, bool repaintsAfterFreeing)
    : width_(width), height_(height), paint_(std::move(paint)), repaintsAfterFreeing_(repaintsAfterFreeing) {
  ASSERT(width >= 0 && height >= 0, "a picture has no negative size");
}

// Most pictures of a battle are never shown, and the others are only needed until they are copied to the
// graphics memory. So the file is read again when its pixels are needed, and takes no memory until then.
PicturePtr Picture::load(const std::filesystem::path& file) {
  const Size size = sizeOf(readFile(file), file);
  const auto paint = [file](Picture& picture) { unpackFile(file, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, /*repaintsAfterFreeing=*/true);
}

PicturePtr Picture::decode(std::string bytes, const std::string& name) {
  const Size size = sizeOf(bytes, name);
  const auto paint = [bytes = std::move(bytes)](Picture& picture) { unpack(bytes, picture); };
  return std::make_shared<Picture>(size.width, size.height, paint, /*repaintsAfterFreeing=*/true);
}

// Only uses the PNG filters that store each pixel's difference to the one beside or above it. They are the
// fastest to decode, and files of drawings don't get larger.
void Picture::save(const std::filesystem::path& png) const {
  const Pixel* line = pixels();
  std::string bytes;
  png_struct* writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_info* info = png_create_info_struct(writer);
  if (setjmp(png_jmpbuf(writer))) {  // libpng jumps here after an error
    png_destroy_write_struct(&writer, &info);
    throw std::runtime_error("cannot write picture " + png.string());
  }

  png_set_write_fn(writer, &bytes, appendBytes, /*flush=*/nullptr);
  constexpr int bitsPerChannel = 8;
  png_set_IHDR(writer, info, width_, height_, bitsPerChannel, PNG_COLOR_TYPE_RGBA, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_filter(writer, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB | PNG_FILTER_UP);
  png_set_bgr(writer);  // pictures have blue first
  png_write_info(writer, info);
  for (int y = 0; y < height_; ++y) {
    png_write_row(writer, reinterpret_cast<const std::uint8_t*>(line));
    line += width_;
  }
  png_write_end(writer, info);
  png_destroy_write_struct(&writer, &info);
  writeFile(png, bytes);
}

std::string Picture::encodeJpeg(int quality) const {
  const Jpeg jpeg(tjInitCompress(), tjDestroy);
  std::uint8_t* bytes = nullptr;
  unsigned long size = 0;
  const auto* source = reinterpret_cast<const std::uint8_t*>(pixels());
  const int status = tjCompress2(jpeg.get(), source, width_, /*pitch=*/0, height_, TJPF_BGRX, &bytes, &size,
                                 TJSAMP_420, quality, /*flags=*/0);
  const std::unique_ptr<std::uint8_t, void (*)(std::uint8_t*)> owner(bytes, tjFree);
  const bool hasFailed = status != 0;
  if (hasFailed) {
    const std::string reason = tjGetErrorStr2(jpeg.get());
    throw std::runtime_error("cannot write a picture as JPEG: " + reason);
  }
  return std::string(reinterpret_cast<const char*>(bytes), size);
}

Picture::Pixel Picture::pixel(int x, int y) const {
  const bool isOutside = x < 0 || y < 0 || x >= width_ || y >= height_;
  if (isOutside) return 0;
  return row(y)[x];
}

// Computes the pixels if that hasn't been done yet. If it fails, for example because memory is short, the
// next call tries again. A const picture may be painted, too, since its pixels are only a cache.
const Picture::Pixel* Picture::pixels() const {
  const bool mustPaint = paint_ && pixels_.empty();
  if (!mustPaint) return pixels_.data();

  pixels_.assign(static_cast<std::size_t>(width_) * height_, 0);
  Paint paint = std::exchange(paint_, nullptr);  // removed first, because painting calls this function
  try {
    paint(const_cast<Picture&>(*this));
  } catch (...) {
    paint_ = std::move(paint);
    freePixels();
    throw;
  }
  if (repaintsAfterFreeing_) paint_ = std::move(paint);  // for the time after `freePixels`
  return pixels_.data();
}

Picture::Pixel* Picture::pixels() {
  std::as_const(*this).pixels();  // paints the pixels if that hasn't been done yet
  paint_ = nullptr;               // the caller may change the pixels, so they mustn't be painted again
  return pixels_.data();
}

void Picture::freePixels() const {
  const bool canBePaintedAgain = paint_ != nullptr;
  if (canBePaintedAgain) std::vector<Pixel>().swap(pixels_);  // `clear` wouldn't free the memory
}

void Picture::fill(Pixel color) { fill(0, 0, width_, height_, color); }

void Picture::fill(int x, int y, int width, int height, Pixel color) {
  const int left = std::max(0, x);
  const int right = std::min(width_, x + width);
  const int top = std::max(0, y);
  const int bottom = std::min(height_, y + height);
  for (int i = top; i < bottom; ++i) {
    Pixel* const target = row(i);
    if (left < right) std::fill(target + left, target + right, color);
  }
}

void Picture::copy(const Picture& source, int x, int y) {
  // The part of this picture that is replaced
  const int left = std::max(0, x);
  const int right = std::min(width_, x + source.width_);
  const int top = std::max(0, y);
  const int bottom = std::min(height_, y + source.height_);
  if (left >= right) return;
  for (int i = top; i < bottom; ++i) {
    const Pixel* const from = source.row(i - y) + (left - x);
    Pixel* const to = row(i) + left;
    std::copy_n(from, right - left, to);
  }
}

void Picture::draw(const Picture& source, int x, int y) {
  // The part of this picture that changes
  const int left = std::max(0, x);
  const int right = std::min(width_, x + source.width_);
  const int top = std::max(0, y);
  const int bottom = std::min(height_, y + source.height_);
  for (int i = top; i < bottom; ++i) {
    const Pixel* const from = source.row(i - y);
    Pixel* const to = row(i);
    for (int column = left; column < right; ++column) to[column] = over(from[column - x], to[column]);
  }
}

// Scales the width first, and then the height.
PicturePtr Picture::scaled(int width, int height) const {
  auto result = std::make_shared<Picture>(width, height);
  if (width_ == 0 || height_ == 0) return result;

  const std::vector<ColorSum> oldRows = scaledToWidth(*this, width);  // have the new width already
  const std::vector<Mix> newRows = mixesFor(height_, height);  // how each one is mixed from the old rows
  Pixel* target = result->pixels();
  for (const Mix& newRow : newRows) {
    for (int x = 0; x < width; ++x) {
      ColorSum sum;
      for (std::size_t i = 0; i < newRow.shares.size(); ++i) {
        sum.add(oldRows[(newRow.firstSource + i) * width + x], newRow.shares[i]);
      }
      *target = sum.toPixel();
      ++target;
    }
  }
  return result;
}

PicturePtr Picture::mirrored() const {
  auto result = std::make_shared<Picture>(width_, height_);
  for (int y = 0; y < height_; ++y) {
    const Pixel* const from = row(y);
    std::reverse_copy(from, from + width_, result->row(y));
  }
  return result;
}

}  // namespace runtime
