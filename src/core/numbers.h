// Everyday arithmetic that the standard library lacks.
#pragma once

#include <cstdint>
#include <string_view>

namespace core {

// Maps A..B to C..D. Values outside A..B are clamped first, unless the last argument is false.
double remap(double value, double A, double B, double C, double D, bool clamp_source_value = true);
double remap_to_unit(double value, double A, double B, bool clamp_source_value = true);
double discretize(double value, double fraction);  // rounds towards zero, to a multiple of fraction
double fractionalPart(double value);               // 0 to 1, for negative values too
double lerp(double a, double b, double t);

// Curves over 0..1
double scurve(double t);  // smooth at both ends
double scurve_inverse(double t);
double coslerp(double from, double to, double t);
double bell_curve(double t, double top);                   // from 0 to 1 at the top, and back to 0
double falloff_curve(double t, double top1, double top2);  // from 0 to 1 between the tops, and back to 0

// Whole numbers
bool is_power_of_2(std::uint32_t value);  // also true for 0
std::uint32_t next_pow2(std::uint32_t number);
std::int32_t snap_up(std::int32_t value, std::int32_t threshold);  // rounds up to a multiple of threshold

bool is_int(std::string_view text);  // "12" and "-5", not "012" or "1.0"

// Lengths on the screen; runtime::Device contains its dots per inch
double PixelsToCentimeters(double pixels, double dpi);
double CentimetersToPixels(double centimeters, double dpi);
double EvalGlobalScaleFactor(double stage_height, double dpi);  // for dialogs: smaller on tall screens

constexpr double radians(double degrees) { return degrees * 0.017453292519943295; }
constexpr double degrees(double radians) { return radians * 57.29577951308232; }

}  // namespace core
