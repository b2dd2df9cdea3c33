// Reads numbers and names from maps, sessions and replays. If a value is invalid, throws an error that names
// it, and the battle doesn't start.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace battle {

class CheckedReader {
 public:
  // `source` is named in error messages, such as "map l1_morv_5x5".
  explicit CheckedReader(std::string source) : source_(std::move(source)) {}

  int inRange(const std::string& key, std::int64_t value, int least, int most) const;
  int integer(const std::string& key, const std::string& text, int least, int most) const;
  int integer(const std::string& key, const runtime::Record& value, int least, int most) const;
  double number(const std::string& key, const std::string& text) const;
  std::string text(const std::string& key, const runtime::Record& value) const;  // converts numbers to text
  [[noreturn]] void fail(const std::string& key, const std::string& fault) const;

 private:
  std::string source_;
};

constexpr int mostHealth = 999, mostUpgrade = 999;  // the largest values that are accepted

}  // namespace battle
