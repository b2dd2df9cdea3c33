// Compares floating-point results.
#pragma once

#include <gmock/gmock.h>

#include "models/quaternion3d.h"

namespace core {
inline void PrintTo(Vector3 v, std::ostream* out) { *out << '(' << v.x << ", " << v.y << ", " << v.z << ')'; }
}  // namespace core

namespace models {

inline void PrintTo(const Quaternion3D& q, std::ostream* out) { *out << q.toString(); }

MATCHER_P2(NearTo, expected, tolerance, "") { return Distance(arg, expected) <= tolerance; }
inline auto Near(double x, double y, double z, double tolerance = 1e-6) {
  return NearTo(Vector3{x, y, z}, tolerance);
}

MATCHER_P(SameMatrix, expected, "") {
  for (int i = 0; i < 16; ++i) {
    if (!(std::abs(arg.column_major[i] - expected.column_major[i]) < 1e-6)) {
      *result_listener << "which differs in element " << i << ", " << arg.column_major[i];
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
