#include "core/ids.h"

#include <cmath>
#include <cstdio>

namespace core {

std::uint32_t ObjectIds::GetUniqueObjectId(const std::shared_ptr<const void>& object) {
  if (const auto known = ids_.find(object); known != ids_.end()) return known->second;
  std::erase_if(ids_, [](const auto& entry) { return entry.first.expired(); });
  return ids_[object] = next_++;
}

Guids::Guids(runtime::Random& random, const runtime::Clock& clock)
    : random_(random),
      clock_(clock),
      count_(static_cast<std::uint32_t>(std::fmod(clock.unixTime(), 1'000'000))) {}

std::string Guids::generateGUID() {
  std::string text;
  const auto write = [&text](const char* format, std::uint32_t value) {
    char digits[8];
    std::snprintf(digits, sizeof digits, format, value);
    text += digits;
  };
  for (int i = 0; i < 12; ++i) {
    if (i == 4) write("-%04x-", static_cast<std::uint32_t>(std::fmod(clock_.unixTime(), 1000)));
    if (i == 6) text += '-';
    write("%02x", i < 2 ? count_++ & 255 : static_cast<std::uint32_t>(std::lround(random_.next() * 255)));
  }
  return text;
}

}  // namespace core
