#include "runtime/record.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

namespace runtime {

RecordPtr share(Record record) { return std::make_shared<const Record>(std::move(record)); }

Record parse(std::string_view json) { return Record::parse(json); }

Record parseOrNull(std::string_view json) {
  Record record = Record::parse(json, /*cb=*/nullptr, /*allow_exceptions=*/false);
  return record.is_discarded() ? Record() : record;
}

// For each byte, whether it is an ASCII character that JSON strings contain without escaping.
static constexpr std::array<bool, 256> plainCharacters() {
  std::array<bool, 256> isPlain{};
  for (int character = ' '; character < 127; ++character) isPlain[character] = true;
  isPlain['"'] = false;
  isPlain['\\'] = false;
  return isPlain;
}

// Appends a string in quotes. Most strings contain nothing that JSON has to escape. Checking that is faster
// than `dump`, which examines each character separately.
static void appendText(std::string& json, const std::string& text) {
  static constexpr std::array<bool, 256> isPlain = plainCharacters();
  const bool isPlainText =
      std::ranges::all_of(text, [](unsigned char character) { return isPlain[character]; });
  if (isPlainText) {
    json += '"';
    json += text;
    json += '"';
  } else {
    json += Record(text).dump();
  }
}

static void append(std::string& json, const Record& record);

static void appendObject(std::string& json, const Record::object_t& object) {
  json += '{';
  for (const auto& item : object) {
    const auto& [name, value] = item;
    const bool isFirst = &item == &object.front();
    if (!isFirst) json += ',';
    appendText(json, name);
    json += ':';
    append(json, value);
  }
  json += '}';
}

static void appendArray(std::string& json, const Record::array_t& array) {
  json += '[';
  for (const Record& item : array) {
    const bool isFirst = &item == &array.front();
    if (!isFirst) json += ',';
    append(json, item);
  }
  json += ']';
}

// Appends the record to `json`.
static void append(std::string& json, const Record& record) {
  if (record.is_object()) {
    appendObject(json, record.get_ref<const Record::object_t&>());
  } else if (record.is_array()) {
    appendArray(json, record.get_ref<const Record::array_t&>());
  } else if (record.is_string()) {
    appendText(json, record.get_ref<const std::string&>());
  } else if (record.is_number_unsigned()) {  // `dump` would take longer
    const auto number = record.get<std::uint64_t>();
    char digits[20];  // enough for 64 bits
    const std::to_chars_result result = std::to_chars(digits, std::end(digits), number);
    json.append(digits, result.ptr);
  } else {  // such as null, or a number with a fraction
    json += record.dump();
  }
}

std::string toJson(const Record& record) {
  std::string json;
  append(json, record);
  return json;
}

const Record& member(const Record& record, std::string_view key) {
  static const Record absent;
  if (!record.is_object()) return absent;
  const auto found = record.find(std::string(key));
  return found == record.end() ? absent : *found;
}

// Whether the whole text was read as a number.
static bool isComplete(const std::from_chars_result& result, std::string_view text) {
  const char* const end = text.data() + text.size();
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

// Returns 0 unless the whole string is one number, decimal or hexadecimal with "0x". White space around it is
// ignored.
double toNumber(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t first = text.find_first_not_of(blanks);
  if (first == text.npos) return 0;
  const std::size_t last = text.find_last_not_of(blanks);
  text = text.substr(first, last - first + 1);

  const bool hasPlus = text.size() > 1 && text[0] == '+' && text[1] != '-';
  if (hasPlus) text.remove_prefix(1);  // std::from_chars doesn't accept it
  const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
  if (isHexadecimal) return parseHexadecimal(text.substr(2));
  return parseDecimal(text);
}

double toNumber(const Record& value) {
  if (value.is_number()) return value.get<double>();
  if (value.is_boolean()) return value.get<bool>() ? 1 : 0;
  if (value.is_string()) {
    const std::string_view text = value.get_ref<const std::string&>();
    return toNumber(text);
  }
  return 0;
}

// Numbers with more than 32 bits are truncated to the low 32 bits. So seeds and colours are read correctly
// whether they were stored as signed or as unsigned numbers.
static std::uint32_t low32Bits(double value) {
  if (!std::isfinite(value)) return 0;
  const double remainder = std::fmod(std::trunc(value), 0x1p32);  // negative if the value is
  const auto integer = static_cast<std::int64_t>(remainder);
  return static_cast<std::uint32_t>(integer);
}

std::int32_t toInteger(const Record& value) { return toInteger(toNumber(value)); }
std::uint32_t toUnsigned(const Record& value) { return low32Bits(toNumber(value)); }
std::int32_t toInteger(double value) { return static_cast<std::int32_t>(low32Bits(value)); }
std::int32_t toInteger(std::string_view text) { return toInteger(toNumber(text)); }

bool toBoolean(const Record& value) {
  if (value.is_string()) return !value.get_ref<const std::string&>().empty();
  if (value.is_structured()) return true;  // an object or an array
  const double number = toNumber(value);
  return number != 0 && !std::isnan(number);
}

std::string toText(const Record& value) {
  if (value.is_null()) return "";
  if (value.is_string()) return value.get<std::string>();
  if (value.is_number_float()) {
    const double number = value.get<double>();
    constexpr double largestInteger = 0x1p53;  // larger doubles can't represent every integer
    const bool isInteger = std::trunc(number) == number && std::abs(number) < largestInteger;
    if (isInteger) return std::to_string(static_cast<std::int64_t>(number));  // "5" instead of "5.0"
  }
  return toJson(value);
}

}  // namespace runtime
