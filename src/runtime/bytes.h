// Packed and encoded bytes: compression, digests, Base64 and basE91, numbers in binary data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace runtime {

// Decompresses a zlib stream. Throws std::runtime_error if it is broken or its content longer than `limit`.
std::string inflate(std::string_view packed, std::size_t limit = 64 << 20);
// Decompresses a zlib stream whose content must fill `bytes` exactly. This is twice as fast as the other
// `inflate`. Returns the length of the packed stream, since `packed` may continue with other data.
std::size_t inflate(std::string_view packed, std::span<char> bytes);
// Compress to a zlib stream. `deflateQuickly` takes less time, but its result is a little longer.
std::string deflate(std::string_view bytes);
std::string deflateQuickly(std::string_view bytes);

// Digests as hexadecimal digits in lower case
std::string md5(std::string_view bytes);
std::string sha256(std::string_view bytes);
std::string signature(std::string_view text, std::string_view secret);  // HMAC-SHA256 as hexadecimal digits

std::string randomHexDigits();  // 32 random hexadecimal digits that nobody can guess, for unique ids

std::string toBase64(std::string_view bytes);
// For URLs and file names: the result has "-" and "_" instead of "+" and "/", and no padding.
std::string toBase64Url(std::string_view bytes);
// Accepts several padded results of `toBase64` in a row. Stops at the first character that isn't Base64.
std::string fromBase64(std::string_view text);

// basE91 is shorter than Base64, for tables in the source code. `fromBase91` ignores line breaks and blanks.
std::string toBase91(std::string_view bytes);
std::string fromBase91(std::string_view text);

std::string encodeUriComponent(std::string_view text);  // escapes a value for use in a URL

// Reads little-endian numbers one by one. Throws std::runtime_error past the end. The bytes must outlive it.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

  template <class Number>
  Number read() {
    static_assert(std::is_arithmetic_v<Number>);
    Number value;
    const std::string_view bytes = take(sizeof value);
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  std::string_view take(std::size_t size);           // reads this many bytes
  std::size_t left() const { return rest_.size(); }  // bytes that haven't been read yet

 private:
  std::string_view rest_;
};

// Appends a number in little-endian order, as ByteReader reads it.
template <class Number>
void put(std::string& bytes, Number value) {
  static_assert(std::is_arithmetic_v<Number>);
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace runtime
