/*
 * Parses JSON into records, writes them back, and converts single values whatever their type.
 * Writing is recursive: `append` chooses by type, and the functions for objects and arrays call it
 * again for the values inside, all adding to one string. The conversions to integers and booleans
 * build on `toNumber`, and `toText` falls back on `toJson`.
 */
#include "runtime/record.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

namespace runtime {

// Callers that move their record in avoid a deep copy.
RecordPtr share(Record record) { return std::make_shared<const Record>(std::move(record)); }

Record parse(std::string_view json) { return Record::parse(json); }

Record parseOrNull(std::string_view json) {
  Record record = Record::parse(json, /*cb=*/nullptr, /*allow_exceptions=*/false);
  // Without exceptions, a failed parse gives a discarded value, which isn't null and so must be
  // replaced.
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
  // The parameter must be unsigned: where `char` is signed, bytes from 128 up would become
  // negative indexes.
  const bool isPlainText =
      std::ranges::all_of(text, [](unsigned char character) { return isPlain[character]; });
  if (isPlainText) {
    json += '"';
    json += text;
    json += '"';
  } else {
    // Bytes outside ASCII also come here. `dump` throws if they aren't valid UTF-8.
    json += Record(text).dump();
  }
}

static void append(std::string& json, const Record& record);

static void appendObject(std::string& json, const Record::object_t& object) {
  json += '{';
  for (const auto& item : object) {
    const auto& [name, value] = item;
    // Compares addresses, so the loop has to bind `item` by reference; a copy would never be the
    // first.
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
    // `to_chars` writes no terminating zero, so `result.ptr` marks the end: 407 gives three
    // characters. The largest number, 18446744073709551615, fills all 20.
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

// The result refers into `record` and must not outlive it. Calls can be nested, since a missing
// member gives null, whose members are null too.
const Record& member(const Record& record, std::string_view key) {
  static const Record absent;
  if (!record.is_object()) return absent;
  const auto found = record.find(std::string(key));
  return found == record.end() ? absent : *found;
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

std::int32_t toInteger(const Record& value) { return toInteger(toNumber(value)); }
std::uint32_t toUnsigned(const Record& value) { return toUnsigned(toNumber(value)); }

bool toBoolean(const Record& value) {
  // Must precede `toNumber`, which would parse the text: "0" is true here.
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
    // NaN and infinity fail this test, so the cast below stays in range; `toJson` writes them as
    // null.
    const bool isInteger = std::trunc(number) == number && std::abs(number) < largestInteger;
    if (isInteger) return std::to_string(static_cast<std::int64_t>(number));  // "5" instead of "5.0"
  }
  return toJson(value);
}

}  // namespace runtime
