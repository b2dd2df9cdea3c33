/*
 * Parses text into doubles and reduces doubles to 32-bit integers. Text is trimmed and then sent
 * to one of two parsers, while both signed conversions go through `toUnsigned`, so they wrap
 * alike.
 */
#include "runtime/numbers.h"

#include <charconv>
#include <cmath>

namespace runtime {

// Whether the whole text was read as a number.
static bool isComplete(const std::from_chars_result& result, std::string_view text) {
  const char* const end = text.data() + text.size();
  // "12px" gives no error but stops at "p", so the end must be compared, too.
  return result.ec == std::errc() && result.ptr == end;
}

static double parseDecimal(std::string_view text) {
  double number = 0;
  const char* const end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, number);
  return isComplete(result, text) ? number : 0;
}

static double parseHexadecimal(std::string_view text) {
  std::uint64_t number = 0;
  const char* const end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, number, /*base=*/16);
  return isComplete(result, text) ? static_cast<double>(number) : 0;
}

double toNumber(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t first = text.find_first_not_of(blanks);
  if (first == text.npos) return 0;
  const std::size_t last = text.find_last_not_of(blanks);
  text = text.substr(first, last - first + 1);

  // With its plus removed, "+-5" would be read as -5. Kept, it makes parsing fail, which gives 0.
  const bool hasPlus = text.size() > 1 && text[0] == '+' && text[1] != '-';
  if (hasPlus) text.remove_prefix(1);  // std::from_chars doesn't accept it
  const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
  // Digits beyond 64 bits, or none after "0x", give 0.
  if (isHexadecimal) return parseHexadecimal(text.substr(2));
  return parseDecimal(text);
}

std::uint32_t toUnsigned(double value) {
  if (!std::isfinite(value)) return 0;
  const double remainder = std::fmod(std::trunc(value), 0x1p32);  // negative if the value is
  // Casting a negative double straight to unsigned is undefined, but this remainder fits in 64
  // signed bits: -1 stays -1, then wraps to 4294967295.
  const auto integer = static_cast<std::int64_t>(remainder);
  return static_cast<std::uint32_t>(integer);
}

std::int32_t toInteger(double value) { return static_cast<std::int32_t>(toUnsigned(value)); }
std::int32_t toInteger(std::string_view text) { return toInteger(toNumber(text)); }

}  // namespace runtime
