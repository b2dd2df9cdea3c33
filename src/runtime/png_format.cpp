#include "runtime/png_format.h"

#include <libdeflate.h>
#include <png.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <stdexcept>

#include "runtime/compression.h"
#include "runtime/pixels.h"

namespace runtime {

namespace {

// A chunk of a PNG file consists of its length, its type, its content and a checksum.
constexpr std::size_t pngSignatureSize = 8, chunkLengthSize = 4, chunkTypeSize = 4, checksumSize = 4;
constexpr std::size_t chunkHeaderSize = chunkLengthSize + chunkTypeSize;

std::uint32_t bigEndian(const std::uint8_t* bytes) {
  return std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

const std::uint8_t* bytesOf(const std::string& text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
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

// Returns the compressed rows of a file in the form that `encodePng` writes, or "" for other forms.
// `sizeOfPng` has already checked that all chunks are intact.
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
// false for filters that `encodePng` doesn't use. `lineAbove` is null for the first row.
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

// Decodes files in the form that `encodePng` writes, in a third of libpng's time. Returns false for other
// forms.
bool unpackSavedPng(const std::string& bytes, Picture& picture) {
  const std::string packedRows = rowsOfSavedPng(bytes);
  if (packedRows.empty()) return false;

  const std::size_t width = picture.width();
  const std::size_t height = picture.height();
  const std::size_t rowSize = 1 + sizeof(Picture::Pixel) * width;  // the filter's number, then the pixels
  const std::size_t size = rowSize * height;
  const auto rows = std::make_unique_for_overwrite<char[]>(size);
  try {
    inflateInto({rows.get(), size}, packedRows);
  } catch (const std::runtime_error&) {  // the data is broken
    return false;
  }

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

// Called by libpng with each piece of a file that is written. Appends it to the string that was passed to
// png_set_write_fn.
void appendBytes(png_struct* writer, std::uint8_t* newBytes, std::size_t size) {
  auto* bytes = static_cast<std::string*>(png_get_io_ptr(writer));
  bytes->append(reinterpret_cast<char*>(newBytes), size);
}

}  // namespace

std::optional<Picture::Size> sizeOfPng(const std::string& bytes) {
  Png header;
  const bool isPng = png_image_begin_read_from_memory(&header, bytes.data(), bytes.size());
  if (!isPng || !hasRightChecksums(bytes)) return std::nullopt;
  return Picture::Size{static_cast<int>(header.width), static_cast<int>(header.height)};
}

bool decodePng(const std::string& bytes, Picture& picture) {
  const bool isUnpacked = unpackSavedPng(bytes, picture);  // faster than libpng
  if (isUnpacked) return true;

  Png image;
  png_image_begin_read_from_memory(&image, bytes.data(), bytes.size());
  image.format = PNG_FORMAT_BGRA;
  return png_image_finish_read(&image, /*background=*/nullptr, picture.pixels(), /*row stride=*/0,
                               /*colormap=*/nullptr);
}

// Only uses the PNG filters that store each pixel's difference to the one beside or above it. They are the
// fastest to decode, and files of drawings don't get larger.
std::string encodePng(const Picture& picture, const std::string& name) {
  const Picture::Pixel* line = picture.pixels();
  std::string bytes;
  png_struct* writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_info* info = png_create_info_struct(writer);
  if (setjmp(png_jmpbuf(writer))) {  // libpng jumps here after an error
    png_destroy_write_struct(&writer, &info);
    throw std::runtime_error("cannot write picture " + name);
  }

  png_set_write_fn(writer, &bytes, appendBytes, /*flush=*/nullptr);
  constexpr int bitsPerChannel = 8;
  png_set_IHDR(writer, info, picture.width(), picture.height(), bitsPerChannel, PNG_COLOR_TYPE_RGBA,
               PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_filter(writer, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB | PNG_FILTER_UP);
  png_set_bgr(writer);  // pictures have blue first
  png_write_info(writer, info);
  for (int y = 0; y < picture.height(); ++y) {
    png_write_row(writer, reinterpret_cast<const std::uint8_t*>(line));
    line += picture.width();
  }
  png_write_end(writer, info);
  png_destroy_write_struct(&writer, &info);
  return bytes;
}

}  // namespace runtime
