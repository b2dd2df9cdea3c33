#include "runtime/png_format.h"

#include <libdeflate.h>
#include <png.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "runtime/png_rows.h"

namespace runtime {

namespace {

std::uint32_t bigEndian(std::string_view bytes) {
  const auto byte = [&](int index) { return std::uint32_t{static_cast<std::uint8_t>(bytes[index])}; };
  return byte(0) << 24 | byte(1) << 16 | byte(2) << 8 | byte(3);
}

// A part of a PNG file
struct PngChunk {
  std::string_view type;  // such as "IDAT"
  std::string_view content;
};

// Returns all chunks from "IHDR" to "IEND". Empty if the file is truncated, or if a checksum is wrong.
std::vector<PngChunk> intactChunksOf(std::string_view png) {
  constexpr std::size_t signatureSize = 8, lengthSize = 4, typeSize = 4, checksumSize = 4;
  constexpr std::size_t emptyChunkSize = lengthSize + typeSize + checksumSize;
  std::vector<PngChunk> chunks;
  std::string_view rest = png.substr(std::min(signatureSize, png.size()));
  while (rest.size() >= emptyChunkSize) {
    const std::size_t length = bigEndian(rest);
    const bool isTruncated = length > rest.size() - emptyChunkSize;
    if (isTruncated) return {};

    const std::string_view typeAndContent = rest.substr(lengthSize, typeSize + length);
    const std::uint32_t checksum = libdeflate_crc32(0, typeAndContent.data(), typeAndContent.size());
    if (checksum != bigEndian(rest.substr(lengthSize + typeSize + length))) return {};

    chunks.push_back(
        {.type = typeAndContent.substr(0, typeSize), .content = typeAndContent.substr(typeSize)});
    if (chunks.back().type == "IEND") return chunks;
    rest.remove_prefix(emptyChunkSize + length);
  }
  return {};
}

// Returns the compressed rows of a file in the form that `encodePng` writes, or "" for other forms.
std::string rowsOfSavedPng(const std::string& png) {
  std::string rows;
  for (const auto& [type, content] : intactChunksOf(png)) {
    if (type == "IHDR") {
      // It ends with the format: 8 bits per channel, alpha, not interlaced.
      constexpr std::string_view savedFormat("\x08\x06\0\0\0", 5);
      if (!content.ends_with(savedFormat)) return "";
    } else if (type == "IDAT") {
      rows += content;
    } else if (type != "IEND") {
      return "";
    }
  }
  return rows;
}

struct Png : png_image {
  Png() : png_image{} { version = PNG_IMAGE_VERSION; }
  ~Png() { png_image_free(this); }
  Png(const Png&) = delete;
};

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
  // The checksums are compared now, because the pixels are only decoded much later, when an error can't be
  // reported any more.
  if (!isPng || intactChunksOf(bytes).empty()) return std::nullopt;
  return Picture::Size{static_cast<int>(header.width), static_cast<int>(header.height)};
}

bool decodePng(const std::string& bytes, Picture& picture) {
  const std::string rows = rowsOfSavedPng(bytes);
  const bool isDecoded = !rows.empty() && decodePngRows(rows, picture);  // faster than libpng
  if (isDecoded) return true;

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
