// Mathematics of the battle, and its unseeded random numbers.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "runtime/color.h"
#include "runtime/geometry.h"
#include "runtime/random.h"

namespace battle {

class FMath {
 public:
  explicit FMath(runtime::Random& source) : source_(source) {}
  // If set, all random numbers from [0, 1) have this value. For tests and tools.
  std::optional<double> always;

  // Returns a random integer from `min` to `max`. Both limits are half as likely as the values between them.
  int RandomInt(double max, double min = 0);
  double RandomNumber(double max, double min = 0);
  // The same with the limits in their natural order
  int wholeBetween(double min, double max) { return RandomInt(max, min); }
  double between(double min, double max) { return RandomNumber(max, min); }
  int RandomSign();

  // A random index into a list of this size, weighted like RandomInt; -1 if the list is empty.
  int RandomIndex(std::size_t size) { return size == 0 ? -1 : RandomInt(static_cast<double>(size) - 1); }

  static constexpr double DEG = 57.29577951308232, RAD = 0.017453292519943295;
  static std::optional<double> Maximum(const std::vector<double>& list);  // not set if the list is empty
  static std::optional<double> Minimum(const std::vector<double>& list);
  static runtime::Rgb RGB2HEX(double r, double g, double b);    // fractions are truncated
  static int Dist(double x1, double y1, double x2, double y2);  // truncated to an integer

  using Space = std::array<double, 3>;  // x, y and height
  // Conversion of coordinates to a grid, where halves are rounded up, and to the isometric view
  static double RoundTo(double value, double step);
  static runtime::Point Snap2Grid(double x, double y, double snapSizeX = 1, double snapSizeY = 1);
  static Space Snap2Iso(double x, double y, double z, double size);
  static runtime::Point Iso2Screen(double x, double y, double z);
  static Space Screen2Iso(double x, double y);  // the point on the ground, at height 0
  // Returns the point closer to `target`, or `a` if both are equally close.
  static runtime::Point Closest(runtime::Point target, runtime::Point a, runtime::Point b);

  // Returns the form of a Russian noun that follows the number `value`. The arguments are the forms that
  // follow 1, 2 and 5.
  static std::string GetWordDecline(int value, const std::string& form1, const std::string& form2,
                                    const std::string& form3);

 private:
  runtime::Random& source_;
};

// A lookup table for sine or cosine. Angles are truncated to the table's step, not rounded.
class AngleTable {
 public:
  AngleTable(int numDigits, double (*mathFunc)(double));
  double at(double radians) const;
  // Faster versions of `at`. atPositive only accepts angles of 0 or more, and atNormalized only angles of
  // less than one full turn, positive or negative.
  double atPositive(double radians) const;
  double atNormalized(double radians) const;
  double atNormalizedPositive(double radians) const { return entry(radians); }

  const double pow;
  const std::vector<double> table;

 private:
  double entry(double radians) const { return table[static_cast<std::size_t>(radians * pow)]; }
};
extern const AngleTable COSINUS_LUT, SINUS_LUT;

}  // namespace battle
