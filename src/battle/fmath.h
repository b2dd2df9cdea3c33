// Mathematics of the battle.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "runtime/color.h"
#include "runtime/geometry.h"

namespace battle::FMath {

inline constexpr double DEG = 57.29577951308232, RAD = 0.017453292519943295;
std::optional<double> Maximum(const std::vector<double>& list);  // not set if the list is empty
std::optional<double> Minimum(const std::vector<double>& list);
runtime::Rgb RGB2HEX(double r, double g, double b);    // fractions are truncated
int Dist(double x1, double y1, double x2, double y2);  // truncated to an integer

using Space = std::array<double, 3>;  // x, y and height
// Conversion of coordinates to a grid, where halves are rounded up, and to the isometric view
double RoundTo(double value, double step);
runtime::Point Snap2Grid(double x, double y, double snapSizeX = 1, double snapSizeY = 1);
Space Snap2Iso(double x, double y, double z, double size);
runtime::Point Iso2Screen(double x, double y, double z);
Space Screen2Iso(double x, double y);  // the point on the ground, at height 0
// Returns the point closer to `target`, or `a` if both are equally close.
runtime::Point Closest(runtime::Point target, runtime::Point a, runtime::Point b);

// Returns the form of a Russian noun that follows the number `value`. The arguments are the forms that
// follow 1, 2 and 5.
std::string GetWordDecline(int value, const std::string& form1, const std::string& form2,
                           const std::string& form3);

}  // namespace battle::FMath
