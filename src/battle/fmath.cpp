#include "battle/fmath.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace battle {

int FMath::RandomInt(double max, double min) {
  return static_cast<int>(std::floor(RandomNumber(max, min) + 0.5));
}

double FMath::RandomNumber(double max, double min) {
  return min + always.value_or(source_.next()) * (max - min);
}

int FMath::RandomSign() { return RandomInt(1) == 1 ? 1 : -1; }

std::optional<double> FMath::Maximum(const std::vector<double>& list) {
  return list.empty() ? std::nullopt : std::optional(*std::ranges::max_element(list));
}
std::optional<double> FMath::Minimum(const std::vector<double>& list) {
  return list.empty() ? std::nullopt : std::optional(*std::ranges::min_element(list));
}

runtime::Rgb FMath::RGB2HEX(double r, double g, double b) {
  const auto part = [](double value) { return static_cast<runtime::Rgb>(value); };
  return part(r) << 16 | part(g) << 8 | part(b);
}

int FMath::Dist(double x1, double y1, double x2, double y2) {
  return static_cast<int>(std::sqrt((x2 - x1) * (x2 - x1) + (y2 - y1) * (y2 - y1)));
}

static constexpr double twoPi = 2 * std::numbers::pi;

static std::vector<double> samples(double pow, double (*mathFunc)(double)) {
  std::vector<double> table(static_cast<std::size_t>(1 + twoPi * pow));
  double angle = 0;
  for (double& value : table) {
    value = mathFunc(angle);
    angle += 1 / pow;
  }
  return table;
}

AngleTable::AngleTable(int numDigits, double (*mathFunc)(double))
    : pow(std::pow(10, numDigits)), table(samples(pow, mathFunc)) {}

double AngleTable::at(double radians) const { return atNormalized(std::fmod(radians, twoPi)); }
double AngleTable::atPositive(double radians) const { return entry(std::fmod(radians, twoPi)); }
double AngleTable::atNormalized(double radians) const {
  return entry(radians >= 0 ? radians : twoPi + radians);
}

const AngleTable COSINUS_LUT(2, std::cos), SINUS_LUT(2, std::sin);

}  // namespace battle
