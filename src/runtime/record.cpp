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
static void append(std::string& json, const std::string& text) {
  static constexpr auto plain = [] {
    std::array<bool, 256> letters{};
    for (int letter = ' '; letter < 127; ++letter) letters[letter] = letter != '"' && letter != '\\';
    return letters;
  }();
  const bool isPlain = std::ranges::all_of(text, [](unsigned char letter) { return plain[letter]; });
  isPlain ? json.append(1, '"').append(text).append(1, '"') : json += Record(text).dump();
}

static void append(std::string& json, const Record& record) {
  const auto appendAll = [&](const char* brackets, const auto& items, const auto& appendItem) {
    json += brackets[0];
    for (const auto& item : items) {
      if (&item != &items.front()) json += ',';
      appendItem(item);
    }
    json += brackets[1];
  };
  if (const auto* object = record.get_ptr<const Record::object_t*>()) {
    appendAll("{}", *object, [&](const auto& item) {
      append(json, item.first);
      json += ':';
      append(json, item.second);
    });
  } else if (const auto* array = record.get_ptr<const Record::array_t*>()) {
    appendAll("[]", *array, [&](const Record& item) { append(json, item); });
  } else if (const auto* text = record.get_ptr<const Record::string_t*>()) {
    append(json, *text);
  } else if (const auto* number = record.get_ptr<const Record::number_unsigned_t*>()) {
    char digits[20];
    json.append(digits, std::to_chars(digits, std::end(digits), *number).ptr);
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

// Returns 0 unless the whole string is one number, decimal or hexadecimal with "0x". White space around it is
// ignored.
double toNumber(std::string_view text) {
  const auto blank = " \t\r\n";
  const auto start = text.find_first_not_of(blank);
  if (start == text.npos) return 0;
  text = text.substr(start, text.find_last_not_of(blank) + 1 - start);
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);

  const char* end = text.data() + text.size();
  if (text.starts_with("0x") || text.starts_with("0X")) {
    std::uint64_t value = 0;
    const auto result = std::from_chars(text.data() + 2, end, value, 16);
    return result.ec == std::errc() && result.ptr == end ? static_cast<double>(value) : 0;
  }
  double value = 0;
  const auto result = std::from_chars(text.data(), end, value);
  return result.ec == std::errc() && result.ptr == end ? value : 0;
}

double toNumber(const Record& value) {
  if (value.is_number()) return value.get<double>();
  if (value.is_boolean()) return value.get<bool>() ? 1 : 0;
  if (value.is_string()) return toNumber(std::string_view(value.get_ref<const std::string&>()));
  return 0;
}

// Numbers with more than 32 bits are truncated to the low 32 bits. So seeds and colours are read correctly
// whether they were stored as signed or as unsigned numbers.
static std::uint32_t toBits(double value) {
  if (!std::isfinite(value)) return 0;
  const double rest = std::fmod(std::trunc(value), 0x1p32);
  return static_cast<std::uint32_t>(static_cast<std::int64_t>(rest));
}

std::int32_t toInteger(const Record& value) { return toInteger(toNumber(value)); }
std::uint32_t toUnsigned(const Record& value) { return toBits(toNumber(value)); }
std::int32_t toInteger(double value) { return static_cast<std::int32_t>(toBits(value)); }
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
    if (std::trunc(number) == number && std::abs(number) < 0x1p53) {
      return std::to_string(static_cast<std::int64_t>(number));
    }
  }
  return toJson(value);
}

}  // namespace runtime
