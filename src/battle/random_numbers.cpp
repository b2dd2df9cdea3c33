#include "battle/random_numbers.h"

#include <cmath>

namespace battle {

int RandomNumbers::RandomInt(double max, double min) {
  const double number = RandomNumber(max, min);
  const double roundedNumber = std::floor(number + 0.5);
  return static_cast<int>(roundedNumber);
}

double RandomNumbers::RandomNumber(double max, double min) {
  const double drawn = source_.next();          // from 0 to 1
  const double share = always.value_or(drawn);  // tests set `always` to get the same number each time
  return min + share * (max - min);
}

int RandomNumbers::RandomSign() { return RandomInt(1) == 1 ? 1 : -1; }

}  // namespace battle
