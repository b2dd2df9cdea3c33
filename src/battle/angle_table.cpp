#include "battle/angle_table.h"

#include <cmath>
#include <numbers>

namespace battle {

static constexpr double twoPi = 2 * std::numbers::pi;

// Returns the function's values for the angles of a full turn.
static std::vector<double> samples(double entriesPerRadian, double (*mathFunc)(double)) {
  const double numEntries = 1 + twoPi * entriesPerRadian;
  std::vector<double> table(static_cast<std::size_t>(numEntries));
  double angle = 0;
  for (double& value : table) {
    value = mathFunc(angle);
    angle += 1 / entriesPerRadian;
  }
  return table;
}

// With 2 digits, the table has 100 entries per radian. `pow` is this number.
AngleTable::AngleTable(int numDigits, double (*mathFunc)(double))
    : pow(std::pow(10, numDigits)), table(samples(pow, mathFunc)) {}

double AngleTable::at(double radians) const { return atNormalized(std::fmod(radians, twoPi)); }
double AngleTable::atPositive(double radians) const { return entry(std::fmod(radians, twoPi)); }
double AngleTable::atNormalized(double radians) const {
  if (radians >= 0) return entry(radians);
  return entry(twoPi + radians);  // the same angle, but positive
}

const AngleTable COSINUS_LUT(2, std::cos), SINUS_LUT(2, std::sin);

}  // namespace battle
