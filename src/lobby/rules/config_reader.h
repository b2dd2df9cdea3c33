// Reads the tables of a login's record. They are texts and lists that people edit on the server, so whatever
// is missing or malformed is added to a list of faults, instead of throwing at the first one.
#pragma once

#include <array>
#include <cstdint>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/faults.h"
#include "runtime/record.h"

namespace lobby {

class ConfigReader {
 public:
  using Record = runtime::Record;
  using Values = std::vector<std::string>;  // of one line in a table

  // `record_name` is used in the faults. Record and faults must exist as long as this object.
  ConfigReader(std::string record_name, const Record& data, Faults& faults)
      : record_name_(std::move(record_name)), data_(data), faults_(faults) {}

  // Single values and lists of them are optional: 0 or empty if they are missing.
  void read(const char* key, std::int32_t& value) const;
  void read(const char* key, std::uint32_t& value) const;
  void read(const char* key, std::string& value) const;
  void read(const char* key, std::vector<std::uint32_t>& values) const;
  void read(const char* key, std::vector<double>& values) const;

  // All other values are required. If one is missing or has another type, this adds a fault and returns an
  // empty record.
  const Record& required(const std::string& key, Record::value_t type);
  // Splits a text into its items. If it is missing, adds a fault and returns no items.
  Values requiredItems(const std::string& key, const char* separator = ";");
  // Reads a list such as "10;20;30". If its length isn't that of the array, adds a fault and returns false.
  template <class Number, std::size_t length>
  bool readArray(const std::string& key, std::array<Number, length>& values);

  // Calls `read_line` with the values of each line of a text. A line that doesn't have `columns` values adds
  // a fault instead.
  static constexpr std::size_t ANY_NUMBER = 0;  // for `columns`
  template <class ReadLine>
  void forEachLine(const std::string& key, std::size_t columns, ReadLine read_line,
                   const char* separator = ",");
  // Calls `read_row` with the index and the values of each row in a list of lists. A row with fewer than
  // `columns` values adds a fault instead.
  template <class ReadRow>
  void forEachRow(const std::string& key, std::size_t columns, ReadRow read_row);
  // Calls `read_entry` with the name and value of each entry of an object.
  template <class ReadEntry>
  void forEachEntry(const std::string& key, ReadEntry read_entry);

  void addFault(const std::string& key, std::string_view what);

 private:
  static Values split(std::string_view text, const char* separator);
  const std::string* requiredText(const std::string& key);
  Values optionalItems(const char* key) const;

  const std::string record_name_;
  const Record& data_;
  Faults& faults_;
};

template <class Number, std::size_t length>
bool ConfigReader::readArray(const std::string& key, std::array<Number, length>& values) {
  const std::string* text = requiredText(key);
  if (!text) return false;
  const Values items = split(*text, ";");
  if (items.size() != length) {
    addFault(key, "not " + std::to_string(length) + " values");
    return false;
  }
  for (std::size_t i = 0; i < length; ++i) {
    const std::string_view item = items[i];
    values[i] = runtime::toInteger(item);
  }
  return true;
}

template <class ReadLine>
void ConfigReader::forEachLine(const std::string& key, std::size_t columns, ReadLine read_line,
                               const char* separator) {
  for (const std::string& line : requiredItems(key, "\n")) {
    const Values values = split(line, separator);
    const bool is_valid = columns == ANY_NUMBER || values.size() == columns;
    if (is_valid) {
      read_line(values);
    } else {
      addFault(key + ", \"" + line + '"', "not " + std::to_string(columns) + " values");
    }
  }
}

template <class ReadRow>
void ConfigReader::forEachRow(const std::string& key, std::size_t columns, ReadRow read_row) {
  std::size_t index = 0;
  for (const Record& values : required(key, Record::value_t::array)) {
    const bool is_valid = values.is_array() && values.size() >= columns;
    if (is_valid) {
      read_row(index, values);
    } else {
      const std::string row_number = std::to_string(index + 1);
      addFault(key + ", row " + row_number, "not " + std::to_string(columns) + " values");
    }
    ++index;
  }
}

template <class ReadEntry>
void ConfigReader::forEachEntry(const std::string& key, ReadEntry read_entry) {
  const Record& entries = required(key, Record::value_t::object);
  for (const auto& [name, value] : entries.items()) read_entry(name, value);
}

}  // namespace lobby
