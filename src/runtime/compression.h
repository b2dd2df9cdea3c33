// Compression to zlib streams, and decompression.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace runtime {

// `deflateQuickly` takes less time, but its result is a little longer.
std::string deflate(std::string_view bytes);
std::string deflateQuickly(std::string_view bytes);

// Both throw std::runtime_error if the stream is broken, and ignore data after its end.

// Throws, too, if the content is longer than `limit`.
std::string inflate(std::string_view packed, std::size_t limit = 64 << 20);
// For content whose length is known: it must fill `bytes` exactly. Returns the length of the stream, behind
// which `packed` may contain another one.
std::size_t inflateInto(std::span<char> bytes, std::string_view packed);

}  // namespace runtime
