#include "core/numbers.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "runtime/log.h"

namespace core {

// Returns 0 at `zeroAt`, 1 at `oneAt`, and a fraction for values between them.
double remap_to_unit(double value, double zeroAt, double oneAt, bool clampSourceValue) {
  ASSERT(zeroAt != oneAt);
  const double lowest = std::min(zeroAt, oneAt);  // `zeroAt` may be the larger one
  const double highest = std::max(zeroAt, oneAt);
  if (clampSourceValue) value = std::clamp(value, lowest, highest);
  return (value - zeroAt) / (oneAt - zeroAt);
}

double remap(double value, double A, double B, double C, double D, bool clampSourceValue) {
  const double fraction = remap_to_unit(value, A, B, clampSourceValue);
  if (C == D) return C;  // otherwise an infinite fraction would give NaN
  return C + (D - C) * fraction;
}

double discretize(double value, double fraction) { return value - std::fmod(value, fraction); }
double fractionalPart(double value) { return value - std::floor(value); }
double lerp(double a, double b, double t) { return a * (1 - t) + b * t; }

double scurve(double t) { return t * t * (3 - 2 * t); }

// Solves t = x * x * (3 - 2 * x), a cubic equation, by trigonometry.
double scurve_inverse(double t) {
  const double angle = std::acos(1 - 2 * t) / 3;
  return (1 + std::numbers::sqrt3 * std::sin(angle) - std::cos(angle)) / 2;
}

double coslerp(double from, double to, double t) {
  return from + (to - from) * (1 - std::cos(t * std::numbers::pi)) / 2;
}

// Returns 0 below `from`, 1 above `to`, and an S-shaped transition between them.
static double smooth_step(double from, double to, double value) {
  if (value < from) return 0;
  if (value > to) return 1;
  const double fraction = (value - from) / (to - from);
  return scurve(fraction);
}

double bell_curve(double t, double top) { return falloff_curve(t, top, top); }

double falloff_curve(double t, double top1, double top2) {
  if (t < top1) return smooth_step(0, top1, t);
  if (t > top2) return 1 - smooth_step(top2, 1, t);
  return 1;
}

bool is_power_of_2(std::uint32_t value) {
  const std::uint32_t withoutLowestBit = value & (value - 1);  // a power of 2 has only one bit
  return withoutLowestBit == 0;
}

std::uint32_t next_pow2(std::uint32_t number) {
  std::uint32_t power = 1;
  while (power != 0 && power < number) power *= 2;
  return power;  // 0 if the power is too large for the type
}

std::int32_t snap_up(std::int32_t value, std::int32_t threshold) {
  const std::int64_t raised = std::int64_t{value} + threshold - 1;  // so that rounding down rounds `value` up
  const std::int64_t multiple = raised / threshold;
  return static_cast<std::int32_t>(multiple * threshold);
}

}  // namespace core
