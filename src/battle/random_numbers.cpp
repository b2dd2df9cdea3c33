#include "battle/random_numbers.h"

#include <cmath>

namespace battle {

double RandomNumbers::between(double min, double max) {
  const double drawn = source_.next();  // from 0 to 1
  const double share = always.value_or(drawn);
  return min + share * (max - min);
}

int RandomNumbers::wholeBetween(double min, double max) {
  const double number = between(min, max);
  const double roundedNumber = std::floor(number + 0.5);
  return static_cast<int>(roundedNumber);
}

int RandomNumbers::RandomSign() { return RandomInt(1) == 1 ? 1 : -1; }

}  // namespace battle
