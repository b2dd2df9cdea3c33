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
  std::optional<double> always;  // set by tests and tools: the result of every draw from [0, 1)

  // Rounded; both ends are possible, but half as likely as the values between
  int RandomInt(double max, double min = 0);
  double RandomNumber(double max, double min = 0);
  int RandomSign();

  // A random index into a list of this size, weighted like RandomInt; -1 if the list is empty.
  int RandomIndex(std::size_t size) { return size == 0 ? -1 : RandomInt(static_cast<double>(size) - 1); }

  static constexpr double DEG = 57.29577951308232, RAD = 0.017453292519943295;
  static std::optional<double> Maximum(const std::vector<double>& list);  // not set if the list is empty
  static std::optional<double> Minimum(const std::vector<double>& list);
  static runtime::Rgb RGB2HEX(double r, double g, double b);    // fractions are truncated
  static int Dist(double x1, double y1, double x2, double y2);  // truncated to an integer

  // Coordinates on grids, where halves are rounded up, and in the isometric view. The last value of a Space
  // is the height.
  using Space = std::array<double, 3>;
  static double RoundTo(double value, double step);
  static runtime::Point Snap2Grid(double x, double y, double snapSizeX = 1, double snapSizeY = 1);
  static Space Snap2Iso(double x, double y, double z, double size);
  static runtime::Point Iso2Screen(double x, double y, double z);
  static Space Screen2Iso(double x, double y);  // the point on the ground, at height 0
  static runtime::Point Closest(runtime::Point target, runtime::Point a, runtime::Point b);  // `a` on a tie

  // Chooses the form of a Russian noun after a number. The three forms are those after 1, 2 and 5.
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
  // Faster versions: atPositive for angles from 0 up, atNormalized for less than one turn in either direction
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
