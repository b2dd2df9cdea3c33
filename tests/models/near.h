// Compares floating-point results.
#pragma once

#include <gmock/gmock.h>

#include "models/quaternion3d.h"

namespace core {
inline void PrintTo(Vector3 v, std::ostream* out) { *out << '(' << v.x << ", " << v.y << ", " << v.z << ')'; }
}  // namespace core

namespace models {

inline void PrintTo(const Quaternion3D& q, std::ostream* out) { *out << q.toString(); }

// Compares positions or directions. The tolerance is the largest distance between them.
MATCHER_P2(NearTo, expected, tolerance, "") {
  const double distance = Distance(arg, expected);
  *result_listener << "which is " << distance << " away";
  return distance <= tolerance;
}
inline auto Near(double x, double y, double z, double tolerance = 1e-6) {
  return NearTo(Vector3{x, y, z}, tolerance);
}

MATCHER_P(SameMatrix, expected, "") {
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      const double difference = std::abs(arg.element(row, column) - expected.element(row, column));
      const bool isSame = difference < 1e-6;  // false for NaN
      if (isSame) continue;
      *result_listener << "which has " << arg.element(row, column) << " instead of "
                       << expected.element(row, column) << " in row " << row << ", column " << column;
      return false;
    }
  }
  return true;
}

// Compares rotations: q and -q are the same one.
MATCHER_P(SameRotation, expected, "") {
  const double dot = arg.x * expected.x + arg.y * expected.y + arg.z * expected.z + arg.w * expected.w;
  return std::abs(std::abs(dot) - 1) < 1e-6;
}

}  // namespace models
