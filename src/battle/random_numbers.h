// Random numbers for everything that may differ between the games of two players, such as effects.
#pragma once

#include <optional>

#include "runtime/random.h"

namespace battle {

class RandomNumbers {
 public:
  explicit RandomNumbers(runtime::Random& source) : source_(source) {}
  // If set, all random numbers from [0, 1) have this value. For tests and tools.
  std::optional<double> always;

  // Returns a random integer from `min` to `max`. Both limits are half as likely as the values between them.
  int RandomInt(double max, double min = 0);
  double RandomNumber(double max, double min = 0);
  // The same with the limits in their natural order
  int wholeBetween(double min, double max) { return RandomInt(max, min); }
  double between(double min, double max) { return RandomNumber(max, min); }
  int RandomSign();

  // A random index into a list of this size, weighted like RandomInt; -1 if the list is empty.
  int RandomIndex(std::size_t size) { return size == 0 ? -1 : RandomInt(static_cast<double>(size) - 1); }

 private:
  runtime::Random& source_;
};

}  // namespace battle
