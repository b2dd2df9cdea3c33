#include "core/ids.h"

#include <cmath>
#include <cstdio>

namespace core {

std::uint32_t ObjectIds::GetUniqueObjectId(const std::shared_ptr<const void>& object) {
  const auto known = ids_.find(object);
  if (known != ids_.end()) return known->second;

  std::erase_if(ids_, [](const auto& entry) { return entry.first.expired(); });
  const std::uint32_t id = nextId_++;
  ids_[object] = id;
  return id;
}

Guids::Guids(runtime::Random& random, const runtime::Clock& clock)
    : random_(random),
      clock_(clock),
      // Differs between starts of the program.
      counter_(static_cast<std::uint32_t>(std::fmod(clock.unixTime(), 1'000'000))) {}

// The id contains the lowest bytes of two successive counts, two random bytes, the milliseconds of the
// current second, and eight more random bytes.
std::string Guids::generateGUID() {
  std::string id;
  const auto append = [&id](const char* format, std::uint32_t value) {
    char digits[8];
    std::snprintf(digits, sizeof digits, format, value);
    id += digits;
  };
  const auto appendRandomBytes = [&](int count) {
    for (int i = 0; i < count; ++i) {
      append("%02x", static_cast<std::uint32_t>(std::lround(random_.next() * 255)));
    }
  };

  for (int i = 0; i < 2; ++i) {
    append("%02x", counter_ & 255);
    ++counter_;
  }
  appendRandomBytes(2);
  const double milliseconds = std::fmod(clock_.unixTime(), 1000);  // without the whole seconds
  append("-%04x-", static_cast<std::uint32_t>(milliseconds));
  appendRandomBytes(2);
  id += '-';
  appendRandomBytes(6);
  return id;
}

}  // namespace core
