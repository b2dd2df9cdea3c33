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

double FMath::RoundTo(double value, double step) { return std::floor((value + step / 2) / step) * step; }

runtime::Point FMath::Snap2Grid(double x, double y, double snapSizeX, double snapSizeY) {
  return {RoundTo(x, snapSizeX), RoundTo(y, snapSizeY)};
}

FMath::Space FMath::Snap2Iso(double x, double y, double z, double size) {
  return {RoundTo(x, size), RoundTo(y, size), RoundTo(z, size)};
}

runtime::Point FMath::Iso2Screen(double x, double y, double z) { return {x - y, z + (x + y) / 2}; }
FMath::Space FMath::Screen2Iso(double x, double y) { return {y + x / 2, y - x / 2, 0}; }

runtime::Point FMath::Closest(runtime::Point target, runtime::Point a, runtime::Point b) {
  return Dist(target.x, target.y, b.x, b.y) < Dist(target.x, target.y, a.x, a.y) ? b : a;
}

std::string FMath::GetWordDecline(int value, const std::string& form1, const std::string& form2,
                                  const std::string& form3) {
  const int lastTwoDigits = std::abs(value) % 100, lastDigit = lastTwoDigits % 10;
  const bool isTeen = lastTwoDigits > 10 && lastTwoDigits < 20;
  if (isTeen || lastDigit == 0 || lastDigit > 4) return form3;
  return lastDigit == 1 ? form1 : form2;
}

static constexpr double twoPi = 2 * std::numbers::pi;

static std::vector<double> samples(double entriesPerRadian, double (*mathFunc)(double)) {
  std::vector<double> table(static_cast<std::size_t>(1 + twoPi * entriesPerRadian));
  double angle = 0;
  for (double& value : table) {
    value = mathFunc(angle);
    angle += 1 / entriesPerRadian;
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
