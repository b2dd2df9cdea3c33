// Bounding volumes of meshes: boxes and spheres.
#pragma once

#include <array>

#include "models/matrix4.h"

namespace models {

struct OBB3D {  // a box with any orientation
  Vector3 center;
  std::array<Vector3, 3> axes{Vector3{1, 0, 0}, Vector3{0, 1, 0}, Vector3{0, 0, 1}};
  Vector3 extents;  // half the size along each axis

  bool operator==(const OBB3D&) const = default;
  void setZero() { *this = {}; }
  std::array<Vector3, 8> extractCorners() const;
  static OBB3D Transform(const Matrix4& tm, const OBB3D& source);
};

struct AABB3D {
  Vector3 mins, maxs;

  bool operator==(const AABB3D&) const = default;
  void setZero() { *this = {}; }
  void setFromOBB(const OBB3D& obb);
};

struct BoundingSphere3D {
  double radius = 0;
  Vector3 center;

  bool operator==(const BoundingSphere3D&) const = default;
  static BoundingSphere3D Transform(const Matrix4& tm, const BoundingSphere3D& source);
};

}  // namespace models
