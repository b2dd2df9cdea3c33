// Sines and cosines of many angles, computed in advance.
#pragma once

#include <vector>

namespace battle {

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
