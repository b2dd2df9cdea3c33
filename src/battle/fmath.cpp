#include "battle/fmath.h"

#include <algorithm>
#include <cmath>

namespace battle {

std::optional<double> FMath::Maximum(const std::vector<double>& list) {
  if (list.empty()) return std::nullopt;
  return *std::ranges::max_element(list);
}
std::optional<double> FMath::Minimum(const std::vector<double>& list) {
  if (list.empty()) return std::nullopt;
  return *std::ranges::min_element(list);
}

// Combines the parts of a colour, each from 0 to 255, to a number such as 0xFF8000.
runtime::Rgb FMath::RGB2HEX(double r, double g, double b) {
  const auto redPart = static_cast<runtime::Rgb>(r);
  const auto greenPart = static_cast<runtime::Rgb>(g);
  const auto bluePart = static_cast<runtime::Rgb>(b);
  return redPart << 16 | greenPart << 8 | bluePart;
}

int FMath::Dist(double x1, double y1, double x2, double y2) {
  const double width = x2 - x1;
  const double height = y2 - y1;
  return static_cast<int>(std::sqrt(width * width + height * height));
}

// Rounds the value to a multiple of `step`.
double FMath::RoundTo(double value, double step) {
  const double numSteps = std::floor((value + step / 2) / step);
  return numSteps * step;
}

runtime::Point FMath::Snap2Grid(double x, double y, double snapSizeX, double snapSizeY) {
  return {RoundTo(x, snapSizeX), RoundTo(y, snapSizeY)};
}

FMath::Space FMath::Snap2Iso(double x, double y, double z, double size) {
  return {RoundTo(x, size), RoundTo(y, size), RoundTo(z, size)};
}

runtime::Point FMath::Iso2Screen(double x, double y, double z) { return {x - y, z + (x + y) / 2}; }
FMath::Space FMath::Screen2Iso(double x, double y) { return {y + x / 2, y - x / 2, 0}; }

runtime::Point FMath::Closest(runtime::Point target, runtime::Point a, runtime::Point b) {
  const int distanceToA = Dist(target.x, target.y, a.x, a.y);
  const int distanceToB = Dist(target.x, target.y, b.x, b.y);
  return distanceToB < distanceToA ? b : a;
}

// For example, the forms of "card" are "карта" (1), "карты" (2 to 4) and "карт" (5 to 20). After that, the
// last digit decides: 21 has the form of 1.
std::string FMath::GetWordDecline(int value, const std::string& form1, const std::string& form2,
                                  const std::string& form3) {
  const int lastTwoDigits = std::abs(value) % 100;
  const int lastDigit = lastTwoDigits % 10;
  const bool isTeen = lastTwoDigits > 10 && lastTwoDigits < 20;
  if (isTeen || lastDigit == 0 || lastDigit > 4) return form3;
  if (lastDigit == 1) return form1;
  return form2;
}

}  // namespace battle
