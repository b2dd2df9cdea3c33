#include "battle/checked_reader.h"

#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>

namespace battle {

void CheckedReader::fail(const std::string& key, const std::string& fault) const {
  throw std::runtime_error(source_ + ", " + key + ": " + fault);
}

// Returns the value, or throws an error if it isn't from `least` to `most`.
int CheckedReader::inRange(const std::string& key, std::int64_t value, int least, int most) const {
  const bool isInRange = value >= least && value <= most;
  if (isInRange) return static_cast<int>(value);
  fail(key, std::to_string(value) + " is not from " + std::to_string(least) + " to " + std::to_string(most));
}

int CheckedReader::integer(const std::string& key, const std::string& text, int least, int most) const {
  std::int64_t value = 0;
  const char* end = text.data() + text.size();
  const auto [endOfNumber, error] = std::from_chars(text.data(), end, value);
  const bool isWholeNumber = error == std::errc() && endOfNumber == end;  // nothing may follow the number
  if (!isWholeNumber) fail(key, "\"" + text + "\" is no whole number");
  return inRange(key, value, least, most);
}

int CheckedReader::integer(const std::string& key, const runtime::Record& value, int least, int most) const {
  const bool isListOrRecord = value.is_structured();
  if (isListOrRecord) fail(key, "no number");

  // Numbers that don't fit into an integer are replaced by one that makes `inRange` fail.
  const double number = runtime::toNumber(value);
  const bool isConvertible = number > -1e15 && number < 1e15;
  std::int64_t wholeNumber = std::int64_t{most} + 1;
  if (isConvertible) wholeNumber = static_cast<std::int64_t>(number);  // truncates fractions
  return inRange(key, wholeNumber, least, most);
}

double CheckedReader::number(const std::string& key, const std::string& text) const {
  double value = 0;
  const char* end = text.data() + text.size();
  const auto [endOfNumber, error] = std::from_chars(text.data(), end, value);
  const bool isNumber = error == std::errc() && endOfNumber == end;  // nothing may follow the number
  const bool isUsable = isNumber && std::isfinite(value);            // "inf" and "nan" are read, too
  if (!isUsable) fail(key, "\"" + text + "\" is no number");
  return value;
}

std::string CheckedReader::text(const std::string& key, const runtime::Record& value) const {
  const bool isListOrRecord = value.is_structured();
  if (isListOrRecord) fail(key, "no text");
  return runtime::toText(value);
}

}  // namespace battle
