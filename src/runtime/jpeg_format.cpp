/*
 * Converts between JPEG files held in strings and pictures, using TurboJPEG. Each call creates its
 * own handle, so the functions share no state. Reading takes two steps: sizeOfJpeg gives the
 * dimensions for a picture, and decodeJpeg then fills that picture's existing pixels.
 */
#include "runtime/jpeg_format.h"

#include <turbojpeg.h>

#include <memory>
#include <stdexcept>
#include <string_view>

namespace runtime {

using Jpeg = std::unique_ptr<void, int (*)(tjhandle)>;

static const std::uint8_t* startOf(const std::string& text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}

bool isJpeg(const std::string& bytes) { return bytes.starts_with("\xFF\xD8"); }

std::optional<Picture::Size> sizeOfJpeg(const std::string& bytes) {
  const Jpeg header(tjInitDecompress(), tjDestroy);
  Picture::Size size;
  int subsampling = 0;
  int colors = 0;
  const int status = tjDecompressHeader3(header.get(), startOf(bytes), bytes.size(), &size.width,
                                         &size.height, &subsampling, &colors);
  const bool isReadable = status == 0 && size.width > 0;  // a file that only has tables has no size

  // A truncated file has no end marker.
  constexpr std::string_view endMarker = "\xFF\xD9";
  constexpr std::string_view pixelsMarker = "\xFF\xDA";
  // Searching from the back finds the last end marker. If the picture is cut off after an intact
  // thumbnail, that marker is the thumbnail's, and the picture's 0xFFDA follows it. Compressed
  // data can't imitate either marker, because JPEG puts a zero after each 0xFF byte there.
  const std::size_t end = bytes.rfind(endMarker);
  // The end marker of a thumbnail is followed by the pixels of the picture itself.
  const bool isTruncated = end == bytes.npos || bytes.find(pixelsMarker, end) != bytes.npos;
  if (!isReadable || isTruncated) return std::nullopt;
  return size;
}

bool decodeJpeg(const std::string& bytes, Picture& picture) {
  const Jpeg jpeg(tjInitDecompress(), tjDestroy);
  auto* target = reinterpret_cast<std::uint8_t*>(picture.pixels());
  const int status = tjDecompress2(jpeg.get(), startOf(bytes), bytes.size(), target, picture.width(),
                                   /*pitch=*/0, picture.height(), TJPF_BGRA, TJFLAG_LIMITSCANS);
  const bool hasFaults = status != 0;
  // TurboJPEG also reports mere warnings as a failed status. The pixels decoded so far are then
  // kept, and only a fatal error counts as failure.
  return !hasFaults || tjGetErrorCode(jpeg.get()) != TJERR_FATAL;
}

std::string encodeJpeg(const Picture& picture, int quality) {
  const Jpeg jpeg(tjInitCompress(), tjDestroy);
  std::uint8_t* bytes = nullptr;
  unsigned long size = 0;
  const auto* source = reinterpret_cast<const std::uint8_t*>(picture.pixels());
  const int status = tjCompress2(jpeg.get(), source, picture.width(), /*pitch=*/0, picture.height(),
                                 TJPF_BGRX, &bytes, &size, TJSAMP_420, quality, /*flags=*/0);
  // The library allocates the buffer, so tjFree must release it. Taking ownership before the
  // status check also covers the exception.
  const std::unique_ptr<std::uint8_t, void (*)(std::uint8_t*)> owner(bytes, tjFree);
  const bool hasFailed = status != 0;
  if (hasFailed) {
    const std::string reason = tjGetErrorStr2(jpeg.get());
    throw std::runtime_error("cannot write a picture as JPEG: " + reason);
  }
  return std::string(reinterpret_cast<const char*>(bytes), size);
}

}  // namespace runtime
