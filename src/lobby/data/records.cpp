#include "lobby/data/records.h"

#include <nlohmann/json.hpp>

#include "core/fields.h"
#include "runtime/text.h"

namespace lobby {

using runtime::Record;

template <class Value>
static std::optional<Value> valueIn(const Record& record, std::string_view key) {
  const Record* found = core::find(record, key);
  if (!found || found->is_null()) return {};
  Value value{};
  core::read(*found, key, value);
  return value;
}

std::uint32_t countIn(const Record& record, std::string_view key) {
  return valueIn<std::uint32_t>(record, key).value_or(0);
}

std::optional<double> numberIn(const Record& record, std::string_view key) {
  return valueIn<double>(record, key);
}

std::optional<double> secondsFromMs(const Record& record, std::string_view key) {
  const auto milliseconds = numberIn(record, key);
  return milliseconds ? std::optional(*milliseconds * 0.001) : std::nullopt;
}

std::optional<std::string> textIn(const Record& record, std::string_view key) {
  return valueIn<std::string>(record, key);
}

std::vector<std::string> listIn(const Record& record, std::string_view key, std::string_view separator) {
  const std::string text = textIn(record, key).value_or("");
  return text.empty() ? std::vector<std::string>() : runtime::split(text, separator);
}

}  // namespace lobby
