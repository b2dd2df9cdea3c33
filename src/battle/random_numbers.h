// Random numbers for everything that may differ between the games of two players, such as effects.
#pragma once

#include <optional>

#include "runtime/random.h"

namespace battle {

class RandomNumbers {
 public:
  explicit RandomNumbers(runtime::Random& source) : source_(source) {}

  double between(double min, double max);
  // Returns a random integer from `min` to `max`. Both limits are half as likely as the values between them.
  int wholeBetween(double min, double max);

  // The same, starting from 0
  double RandomNumber(double max) { return between(0, max); }
  int RandomInt(double max) { return wholeBetween(0, max); }

  int RandomSign();  // 1 or -1
  // Returns a random index into a list of this size, weighted like RandomInt, or -1 if the list is empty.
  int RandomIndex(std::size_t size) { return size == 0 ? -1 : RandomInt(static_cast<double>(size) - 1); }

  // Tests set this to a share from 0 to 1, to get the same number between two limits each time.
  std::optional<double> always;

 private:
  runtime::Random& source_;
};

}  // namespace battle
