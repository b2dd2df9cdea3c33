#include "lobby/rules/config_reader.h"

#include <algorithm>

#include "runtime/text.h"

namespace lobby {

using runtime::member;

void ConfigReader::read(const char* key, std::int32_t& value) const {
  value = runtime::toInteger(member(data_, key));
}
void ConfigReader::read(const char* key, std::uint32_t& value) const {
  value = runtime::toUnsigned(member(data_, key));
}
void ConfigReader::read(const char* key, std::string& value) const {
  value = runtime::toText(member(data_, key));
}
void ConfigReader::read(const char* key, std::vector<std::uint32_t>& values) const {
  for (const std::string_view item : optionalItems(key)) {
    values.push_back(static_cast<std::uint32_t>(runtime::toInteger(item)));
  }
}
void ConfigReader::read(const char* key, std::vector<double>& values) const {
  for (const std::string_view item : optionalItems(key)) values.push_back(runtime::toNumber(item));
}

const runtime::Record& ConfigReader::required(const std::string& key, Record::value_t type) {
  static const Record empty = Record::object();
  const Record& value = member(data_, key);
  if (value.type() == type) return value;

  if (value.is_null()) {
    addFault(key, "missing");
  } else {
    addFault(key, "of the wrong type");
  }
  return empty;
}

// If the value isn't a text, adds a fault and returns null.
const std::string* ConfigReader::requiredText(const std::string& key) {
  const Record& value = required(key, Record::value_t::string);
  return value.get_ptr<const std::string*>();  // null for the empty record
}

ConfigReader::Values ConfigReader::requiredItems(const std::string& key, const char* separator) {
  const std::string* text = requiredText(key);
  if (!text) return {};
  return split(*text, separator);
}

// Splits a text into its items. If it is missing, returns no items.
ConfigReader::Values ConfigReader::optionalItems(const char* key) const {
  std::string text = runtime::toText(member(data_, key));
  std::ranges::replace(text, '\n', ';');  // items can be separated by either
  return split(text, ";");
}

// Unlike runtime::split, returns no items for an empty text.
ConfigReader::Values ConfigReader::split(std::string_view text, const char* separator) {
  if (text.empty()) return {};
  return runtime::split(text, separator);
}

void ConfigReader::addFault(const std::string& key, std::string_view what) {
  faults_.add(record_name_ + ", " + key, what);
}

}  // namespace lobby
