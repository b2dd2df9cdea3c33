#include "lobby/data/records.h"

#include <nlohmann/json.hpp>

#include "runtime/text.h"

namespace lobby {

std::optional<double> numberIn(const runtime::Record& record, std::string_view key) {
  const runtime::Record& value = runtime::member(record, key);
  return value.is_null() ? std::nullopt : std::optional(runtime::toNumber(value));
}

std::optional<double> secondsIn(const runtime::Record& record, std::string_view key) {
  const auto milliseconds = numberIn(record, key);
  return milliseconds ? std::optional(*milliseconds * 0.001) : std::nullopt;
}

std::optional<std::string> textIn(const runtime::Record& record, std::string_view key) {
  const runtime::Record& value = runtime::member(record, key);
  return value.is_null() ? std::nullopt : std::optional(runtime::toText(value));
}

std::vector<std::string> listIn(const runtime::Record& record, std::string_view key,
                                std::string_view separator) {
  const std::string text = runtime::toText(runtime::member(record, key));
  return text.empty() ? std::vector<std::string>() : runtime::split(text, separator);
}

}  // namespace lobby
