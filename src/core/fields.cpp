#include "core/fields.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

namespace core {

using runtime::Record;

// Throws an error if the value is a list or an object.
static void requireSingleValue(const Record& value, std::string_view key) {
  if (value.is_structured()) throw std::runtime_error(std::string(key) + ": of the wrong type");
}

// Numbers may also be stored as text, such as "12". Only texts without any digit are rejected; other
// malformed ones, such as "x1", are read as 0.
static void requireNumber(const Record& value, std::string_view key) {
  requireSingleValue(value, key);
  const std::string* text = value.get_ptr<const std::string*>();  // null if the value isn't a text
  const bool isTextWithoutDigits = text && text->find_first_of("0123456789") == std::string::npos;
  if (isTextWithoutDigits) throw std::runtime_error(std::string(key) + ": no number");
}

void read(const Record& value, std::string_view key, std::uint32_t& target) {
  requireNumber(value, key);
  target = runtime::toUnsigned(value);
}
void read(const Record& value, std::string_view key, std::int32_t& target) {
  requireNumber(value, key);
  target = runtime::toInteger(value);
}
void read(const Record& value, std::string_view key, double& target) {
  requireNumber(value, key);
  target = runtime::toNumber(value);
}
void read(const Record& value, std::string_view key, bool& target) {
  requireSingleValue(value, key);
  target = runtime::toBoolean(value);
}
void read(const Record& value, std::string_view key, std::string& target) {
  requireSingleValue(value, key);
  target = runtime::toText(value);
}
void read(const Record& value, std::string_view key, std::optional<std::string>& target) {
  requireSingleValue(value, key);
  if (value.is_null()) {
    target.reset();
  } else {
    target = runtime::toText(value);
  }
}

const Record* find(const Record& record, std::string_view key) {
  if (!record.is_object()) return nullptr;
  const auto found = record.find(key);
  if (found == record.end()) return nullptr;
  return &*found;
}

}  // namespace core
