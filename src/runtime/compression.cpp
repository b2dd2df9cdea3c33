#include "runtime/compression.h"

#include <libdeflate.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace runtime {

// Returns a zlib stream. `level` is from 1 (the fastest) to 12 (the shortest result).
static std::string compress(std::string_view bytes, int level) {
  const std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> compressor(
      libdeflate_alloc_compressor(level), libdeflate_free_compressor);
  if (!compressor) throw std::runtime_error("not enough memory to pack data");
  const std::size_t longestLength = libdeflate_zlib_compress_bound(compressor.get(), bytes.size());
  std::string packed(longestLength, '\0');
  const std::size_t length =
      libdeflate_zlib_compress(compressor.get(), bytes.data(), bytes.size(), packed.data(), packed.size());
  packed.resize(length);
  return packed;
}

std::string deflate(std::string_view bytes) { return compress(bytes, /*level=*/6); }
std::string deflateQuickly(std::string_view bytes) { return compress(bytes, /*level=*/1); }

using Decompressor = std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)>;

static Decompressor newDecompressor() {
  Decompressor decompressor(libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  if (!decompressor) throw std::runtime_error("not enough memory to unpack data");
  return decompressor;
}

std::string inflate(std::string_view packed, std::size_t limit) {
  const Decompressor decompressor = newDecompressor();
  // The stream doesn't say how long its content is. So this begins with a guess, and doubles the space until
  // it is enough.
  std::size_t space = 4 * packed.size();
  while (true) {
    std::string bytes(std::min(space, limit), '\0');
    std::size_t length = 0;
    const libdeflate_result result = libdeflate_zlib_decompress(
        decompressor.get(), packed.data(), packed.size(), bytes.data(), bytes.size(), &length);
    if (result == LIBDEFLATE_SUCCESS) {
      bytes.resize(length);
      return bytes;
    }
    if (result != LIBDEFLATE_INSUFFICIENT_SPACE) throw std::runtime_error("packed data is broken");
    if (space >= limit) throw std::runtime_error("packed data is too long");
    space *= 2;
  }
}

std::size_t inflateInto(std::span<char> bytes, std::string_view packed) {
  const Decompressor decompressor = newDecompressor();
  std::size_t packedLength = 0;
  // Without a pointer for the unpacked length, the data must fill `bytes` exactly.
  constexpr std::size_t* unpackedLength = nullptr;
  const libdeflate_result result =
      libdeflate_zlib_decompress_ex(decompressor.get(), packed.data(), packed.size(), bytes.data(),
                                    bytes.size(), &packedLength, unpackedLength);
  if (result != LIBDEFLATE_SUCCESS) throw std::runtime_error("packed data is broken");
  return packedLength;
}

}  // namespace runtime
