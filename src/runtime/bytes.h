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

// zlib streams. What is broken, or would grow beyond the limit, throws std::runtime_error.
std::string inflate(std::string_view packed, std::size_t limit = 64 << 20);
// In half the time, where it is known how many bytes there are: exactly these are filled. Gives the stream's
// own length, since others may follow.
std::size_t inflate(std::string_view packed, std::span<char> bytes);
std::string deflate(std::string_view bytes, bool quickly = false);  // quickly: into a little more

// Digests as hexadecimal digits in lower case
std::string md5(std::string_view bytes);
std::string sha256(std::string_view bytes);
std::string signature(std::string_view text, std::string_view secret);  // HMAC of SHA-256

// The form for addresses and file names has "-" and "_" and no padding. Only the other one is read; several
// padded texts may follow each other, and whatever isn't Base64 ends the reading.
std::string toBase64(std::string_view bytes, bool forAddress = false);
std::string fromBase64(std::string_view text);

// Shorter texts, for tables within the code. Line breaks and blanks don't matter to the reader.
std::string toBase91(std::string_view bytes);
std::string fromBase91(std::string_view text);

std::string encodeUriComponent(std::string_view text);  // for a value within an address

// Reads little-endian numbers one after another; reading past the end throws std::runtime_error. The bytes
// have to outlive it.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

  template <class Number>
  Number read() {
    static_assert(std::is_arithmetic_v<Number>);
    Number value;
    std::memcpy(&value, take(sizeof value).data(), sizeof value);
    return value;
  }
  std::string_view take(std::size_t size);
  std::size_t left() const { return rest_.size(); }

 private:
  std::string_view rest_;
};

// Appends a number, little-endian, as ByteReader takes it.
template <class Number>
void put(std::string& bytes, Number value) {
  static_assert(std::is_arithmetic_v<Number>);
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace runtime
