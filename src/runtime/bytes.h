// Numbers in binary data, which are little-endian.
#pragma once

#include <bit>
#include <cstddef>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

namespace runtime {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they are in memory");

// Reads numbers one by one. Throws std::runtime_error past the end. The bytes must outlive it.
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
  // Returns the next bytes as they are.
  std::string_view take(std::size_t size) {
    if (size > rest_.size()) throw std::runtime_error("binary data ends too early");
    const std::string_view taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }
  std::size_t left() const { return rest_.size(); }  // bytes that haven't been read yet

 private:
  std::string_view rest_;
};

// Appends a number, as ByteReader reads it.
template <class Number>
void put(std::string& bytes, Number value) {
  static_assert(std::is_arithmetic_v<Number>);
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace runtime
