// Math of the battle, and its unseeded chance.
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
  std::optional<double> always;  // tests and tools: what every draw from [0, 1) gives

  int RandomInt(double max, double min = 0);  // rounded: both ends can come, half as often as an inner value
  double RandomNumber(double max, double min = 0);
  int RandomSign();

  // An index into a list of that size with the weights of RandomInt, or -1 for an empty list.
  int RandomIndex(std::size_t size) { return size == 0 ? -1 : RandomInt(static_cast<double>(size) - 1); }

  static constexpr double DEG = 57.29577951308232, RAD = 0.017453292519943295;
  static std::optional<double> Maximum(const std::vector<double>& list);  // none of an empty one
  static std::optional<double> Minimum(const std::vector<double>& list);
  static runtime::Rgb RGB2HEX(double r, double g, double b);    // fractions are cut
  static int Dist(double x1, double y1, double x2, double y2);  // cut to its integer part

  // Grids, halves up, and the isometric view. A point of space has its height last.
  using Space = std::array<double, 3>;
  static double RoundTo(double value, double step);
  static runtime::Point Snap2Grid(double x, double y, double snapSizeX = 1, double snapSizeY = 1);
  static Space Snap2Iso(double x, double y, double z, double size);
  static runtime::Point Iso2Screen(double x, double y, double z);
  static Space Screen2Iso(double x, double y);                                               // on the ground
  static runtime::Point Closest(runtime::Point target, runtime::Point a, runtime::Point b);  // a on a tie

  // The form of a Russian noun after a number: those after 1, 2 and 5
  static std::string GetWordDecline(int value, const std::string& form1, const std::string& form2,
                                    const std::string& form3);

 private:
  runtime::Random& source_;
};

// Sampled values of a sine or cosine; a look-up cuts, it does not round.
class AngleTable {
 public:
  AngleTable(int numDigits, double (*mathFunc)(double));
  double at(double radians) const;
  // For whoever knows more of the angle: that it isn't negative, or that it lies within one turn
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
