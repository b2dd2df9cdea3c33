// Geometry of the battle: distances, grids and the isometric view.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "runtime/geometry.h"

namespace battle::FMath {

// An angle in radians times DEG is in degrees, and the other way round.
inline constexpr double DEG = 57.29577951308232, RAD = 0.017453292519943295;

// Distances are whole pixels in all rules; fractions are truncated.
int Dist(double x1, double y1, double x2, double y2);
// Returns the point with the smaller `Dist` to the target, or the first one if both have the same.
runtime::Point Closest(runtime::Point target, runtime::Point first, runtime::Point second);

std::optional<double> Maximum(const std::vector<double>& list);  // not set if the list is empty
std::optional<double> Minimum(const std::vector<double>& list);

// Rounding to multiples of a step. Halves are rounded up.
using Space = std::array<double, 3>;  // x, y and height
double RoundTo(double value, double step);
runtime::Point Snap2Grid(double x, double y, double snapSizeX = 1, double snapSizeY = 1);
Space Snap2Iso(double x, double y, double z, double size);

// The isometric view shows the ground from above at an angle, so that its squares become diamonds.
runtime::Point Iso2Screen(double x, double y, double z);
Space Screen2Iso(double x, double y);  // the point on the ground, at height 0

}  // namespace battle::FMath
