#include "models/bounding_volumes.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace models {

std::array<Vector3, 8> OBB3D::extractCorners() const {
  const Vector3 x = axes[0] * extents.x, y = axes[1] * extents.y, z = axes[2] * extents.z;
  const Vector3 front = center + z, back = center - z;
  return {front + x + y, front + x - y, front - x - y, front - x + y,
          back + x + y,  back + x - y,  back - x - y,  back - x + y};
}

OBB3D OBB3D::Transform(const Matrix4& tm, const OBB3D& source) {
  OBB3D output;
  output.center = Matrix4::TransformPoint(tm, source.center);
  // If the matrix scales, the extents change, and the axes keep a length of 1. But where the box is flat, the
  // extent is 0, and the length of its axis doesn't matter.
  const std::array extents{source.extents.x, source.extents.y, source.extents.z};
  std::array<double, 3> newExtents{};
  for (int i = 0; i < 3; ++i) {
    const bool isFlat = extents[i] <= 0;
    const bool isDamaged = std::isnan(extents[i]);  // counts as 1, so that the box stays finite
    const double extent = isFlat || isDamaged ? 1 : extents[i];
    const Vector3 centerToSide = Matrix4::TransformVector(tm, source.axes[i] * extent);
    newExtents[i] = isFlat ? 0 : centerToSide.length();
    output.axes[i] = newExtents[i] == 0 ? centerToSide : centerToSide * (1 / newExtents[i]);
  }
  output.extents = {newExtents[0], newExtents[1], newExtents[2]};
  return output;
}

void AABB3D::setFromOBB(const OBB3D& obb) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  mins = {infinity, infinity, infinity};
  maxs = -mins;
  for (const Vector3& corner : obb.extractCorners()) {
    mins = {std::min(mins.x, corner.x), std::min(mins.y, corner.y), std::min(mins.z, corner.z)};
    maxs = {std::max(maxs.x, corner.x), std::max(maxs.y, corner.y), std::max(maxs.z, corner.z)};
  }
}

BoundingSphere3D BoundingSphere3D::Transform(const Matrix4& tm, const BoundingSphere3D& source) {
  const auto squaredScale = [&tm](int axis) { return Matrix4::ExtractRow3(tm, axis).lengthSquared(); };
  const double largestScale = std::sqrt(std::max({squaredScale(0), squaredScale(1), squaredScale(2)}));
  return {source.radius * largestScale, Matrix4::TransformPoint(tm, source.center)};
}

}  // namespace models
