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
  Record record = Record::parse(json, nullptr, false);
  return record.is_discarded() ? Record() : record;
}

// Most strings contain nothing that JSON has to escape. This check is faster than `dump`, which examines each
// character separately.
static void appendText(std::string& json, const std::string& text) {
  static constexpr auto isPlainLetter = [] {
    std::array<bool, 256> isPlain{};
    for (int letter = ' '; letter < 127; ++letter) isPlain[letter] = letter != '"' && letter != '\\';
    return isPlain;
  }();
  const bool isPlainText =
      std::ranges::all_of(text, [](unsigned char letter) { return isPlainLetter[letter]; });
  if (isPlainText) {
    json.append(1, '"').append(text).append(1, '"');
  } else {
    json += Record(text).dump();
  }
}

static void append(std::string& json, const Record& record);

static void appendObject(std::string& json, const Record::object_t& object) {
  json += '{';
  for (const auto& item : object) {
    if (&item != &object.front()) json += ',';
    appendText(json, item.first);
    json += ':';
    append(json, item.second);
  }
  json += '}';
}

static void appendArray(std::string& json, const Record::array_t& array) {
  json += '[';
  for (const Record& item : array) {
    if (&item != &array.front()) json += ',';
    append(json, item);
  }
  json += ']';
}

static void append(std::string& json, const Record& record) {
  if (record.is_object()) {
    appendObject(json, record.get_ref<const Record::object_t&>());
  } else if (record.is_array()) {
    appendArray(json, record.get_ref<const Record::array_t&>());
  } else if (record.is_string()) {
    appendText(json, record.get_ref<const std::string&>());
  } else if (record.is_number_unsigned()) {  // `dump` would take longer
    char digits[20];
    const auto end = std::to_chars(digits, std::end(digits), record.get<std::uint64_t>()).ptr;
    json.append(digits, end);
  } else {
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

// Returns 0 unless the whole text is a number. `base` is only given for integers.
template <class Number>
static double parseWhole(std::string_view text, auto... base) {
  Number value = 0;
  const char* end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, value, base...);
  const bool isNumber = result.ec == std::errc() && result.ptr == end;
  return isNumber ? static_cast<double>(value) : 0;
}

// Returns 0 unless the whole string is one number, decimal or hexadecimal with "0x". White space around it is
// ignored.
double toNumber(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t start = text.find_first_not_of(blanks);
  if (start == text.npos) return 0;
  const std::size_t end = text.find_last_not_of(blanks) + 1;
  text = text.substr(start, end - start);
  const bool hasPlus = text.size() > 1 && text[0] == '+' && text[1] != '-';
  if (hasPlus) text.remove_prefix(1);  // std::from_chars doesn't accept it
  const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
  return isHexadecimal ? parseWhole<std::uint64_t>(text.substr(2), 16) : parseWhole<double>(text);
}

double toNumber(const Record& value) {
  if (value.is_number()) return value.get<double>();
  if (value.is_boolean()) return value.get<bool>() ? 1 : 0;
  if (value.is_string()) return toNumber(std::string_view(value.get_ref<const std::string&>()));
  return 0;
}

// Numbers with more than 32 bits are truncated to the low 32 bits. So seeds and colours are read correctly
// whether they were stored as signed or as unsigned numbers.
static std::uint32_t low32Bits(double value) {
  if (!std::isfinite(value)) return 0;
  const double remainder = std::fmod(std::trunc(value), 0x1p32);
  return static_cast<std::uint32_t>(static_cast<std::int64_t>(remainder));
}

std::int32_t toInteger(const Record& value) { return toInteger(toNumber(value)); }
std::uint32_t toUnsigned(const Record& value) { return low32Bits(toNumber(value)); }
std::int32_t toInteger(double value) { return static_cast<std::int32_t>(low32Bits(value)); }
std::int32_t toInteger(std::string_view text) { return toInteger(toNumber(text)); }

bool toBoolean(const Record& value) {
  if (value.is_string()) return !value.get_ref<const std::string&>().empty();
  if (value.is_structured()) return true;
  const double number = toNumber(value);
  return number != 0 && !std::isnan(number);
}

std::string toText(const Record& value) {
  if (value.is_null()) return "";
  if (value.is_string()) return value.get<std::string>();
  if (value.is_number_float()) {
    const double number = value.get<double>();
    const bool isInteger = std::trunc(number) == number && std::abs(number) < 0x1p53;
    if (isInteger) return std::to_string(static_cast<std::int64_t>(number));  // "5" instead of "5.0"
  }
  return toJson(value);
}

}  // namespace runtime
