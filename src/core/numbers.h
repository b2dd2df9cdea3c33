// Everyday arithmetic that the standard library lacks.
#pragma once

#include <cstdint>

namespace core {

// Ranges. These map A..B to C..D, and zeroAt..oneAt to 0..1. Values outside the first range are clamped
// first, unless the last argument is false.
double remap(double value, double A, double B, double C, double D, bool clampSourceValue = true);
double remap_to_unit(double value, double zeroAt, double oneAt, bool clampSourceValue = true);
double lerp(double a, double b, double t);  // a for t = 0, b for t = 1

// Rounding
double discretize(double value, double fraction);  // rounds towards zero, to a multiple of fraction
double fractionalPart(double value);               // distance from the next lower whole number
std::int32_t snap_up(std::int32_t value, std::int32_t threshold);  // rounds up to a multiple of threshold
bool is_power_of_2(std::uint32_t value);                           // also true for 0
std::uint32_t next_pow2(std::uint32_t number);                     // the number itself if it is a power of 2

// Curves for `t` from 0 to 1
double scurve(double t);  // an S-shaped curve from 0 to 1, flat at both ends
double scurve_inverse(double t);
double coslerp(double from, double to, double t);
double bell_curve(double t, double top);  // rises from 0 to 1 at `top`, then falls to 0
// Rises from 0 to 1 at `top1`, stays at 1 until `top2`, then falls to 0.
double falloff_curve(double t, double top1, double top2);

// Angles
constexpr double radians(double degrees) { return degrees * 0.017453292519943295; }
constexpr double degrees(double radians) { return radians * 57.29577951308232; }

}  // namespace core
