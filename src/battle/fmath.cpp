/*
 * Stateless calculations on coordinates and lists: `Closest` compares through `Dist`, both
 * snapping functions round each axis through `RoundTo`, and the last two convert between ground
 * and screen.
 */
#include "battle/fmath.h"

#include <algorithm>
#include <cmath>

namespace battle {

int FMath::Dist(double x1, double y1, double x2, double y2) {
  const double width = x2 - x1;
  const double height = y2 - y1;
  return static_cast<int>(std::sqrt(width * width + height * height));
}

runtime::Point FMath::Closest(runtime::Point target, runtime::Point first, runtime::Point second) {
  const int distanceToFirst = Dist(target.x, target.y, first.x, first.y);
  const int distanceToSecond = Dist(target.x, target.y, second.x, second.y);
  // Compares truncated distances, so 5.9 and 5.1 tie and `first` wins.
  return distanceToSecond < distanceToFirst ? second : first;
}

std::optional<double> FMath::Maximum(const std::vector<double>& list) {
  if (list.empty()) return std::nullopt;
  return *std::ranges::max_element(list);
}
std::optional<double> FMath::Minimum(const std::vector<double>& list) {
  if (list.empty()) return std::nullopt;
  return *std::ranges::min_element(list);
}

double FMath::RoundTo(double value, double step) {
  // Floor also takes negative halves up: -2.5 with step 1 gives -2. `step` must not be 0.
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
// Inverts `Iso2Screen` for height 0: (4, 2, 0) is shown at (2, 3), which gives (4, 2, 0) again.
FMath::Space FMath::Screen2Iso(double x, double y) { return {y + x / 2, y - x / 2, 0}; }

}  // namespace battle
