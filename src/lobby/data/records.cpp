/*
 * Reads optional values, with one template that looks up the key and converts what it finds. The
 * public functions differ only in the type they ask for and in what they make of an unset value.
 * Errors about wrong types pass through to the caller.
 */
#include "lobby/data/records.h"

#include <nlohmann/json.hpp>

#include "core/fields.h"
#include "runtime/text.h"

namespace lobby {

using runtime::Record;

// The value isn't set if it is missing or null.
template <class Value>
static std::optional<Value> optionalValue(const Record& record, std::string_view key) {
  const Record* found = core::find(record, key);
  if (!found || found->is_null()) return {};
  Value value{};
  core::read(*found, key, value);  // throws if it has the wrong type
  return value;
}

// Callers can't tell a missing number from a real 0; numberIn keeps the two apart.
std::uint32_t unsignedIn(const Record& record, std::string_view key) {
  return optionalValue<std::uint32_t>(record, key).value_or(0);
}

std::optional<double> numberIn(const Record& record, std::string_view key) {
  return optionalValue<double>(record, key);
}

std::optional<double> secondsFromMs(const Record& record, std::string_view key) {
  const std::optional<double> milliseconds = numberIn(record, key);
  // Tests whether a value is set, not whether it is 0, so a time of 0 ms is returned as 0 s.
  if (!milliseconds) return {};
  return *milliseconds * 0.001;
}

std::optional<std::string> textIn(const Record& record, std::string_view key) {
  return optionalValue<std::string>(record, key);
}

std::vector<std::string> listIn(const Record& record, std::string_view key, std::string_view separator) {
  const std::string text = textIn(record, key).value_or("");
  if (text.empty()) return {};
  return runtime::split(text, separator);
}

}  // namespace lobby
