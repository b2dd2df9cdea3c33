#include "core/ids.h"

#include <cmath>
#include <cstdio>

namespace core {

std::uint32_t ObjectIds::GetUniqueObjectId(const std::shared_ptr<const void>& object) {
  const auto known = ids_.find(object);
  if (known != ids_.end()) return known->second;

  // Forgets objects that were destroyed.
  std::erase_if(ids_, [](const auto& entry) { return entry.first.expired(); });

  const std::uint32_t id = nextId_;
  nextId_++;
  ids_[object] = id;
  return id;
}

Guids::Guids(runtime::Random& random, const runtime::Clock& clock)
    : random_(random),
      clock_(clock),
      // Differs between starts of the program.
      counter_(static_cast<std::uint32_t>(std::fmod(clock.unixTime(), 1'000'000))) {}

// Returns hexadecimal digits, with zeros in front if there are fewer than `numDigits`.
static std::string hexadecimal(std::uint32_t value, int numDigits) {
  char digits[9];  // at most eight, and the terminating zero
  std::snprintf(digits, sizeof digits, "%0*x", numDigits, value);
  return digits;
}

static std::string randomBytes(runtime::Random& random, int count) {
  std::string digits;
  for (int i = 0; i < count; ++i) {
    const long byte = std::lround(random.next() * 255);  // 0 to 255
    digits += hexadecimal(static_cast<std::uint32_t>(byte), 2);
  }
  return digits;
}

// The id contains the lowest bytes of two successive counts, two random bytes, the milliseconds of the
// current second, and eight more random bytes.
std::string Guids::generateGUID() {
  std::string id = hexadecimal(counter_ & 255, 2);
  ++counter_;
  id += hexadecimal(counter_ & 255, 2);
  ++counter_;
  id += randomBytes(random_, 2);

  const double milliseconds = std::fmod(clock_.unixTime(), 1000);  // without the whole seconds
  id += "-" + hexadecimal(static_cast<std::uint32_t>(milliseconds), 4);
  id += "-" + randomBytes(random_, 2);
  id += "-" + randomBytes(random_, 6);
  return id;
}

}  // namespace core
