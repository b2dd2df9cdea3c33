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
  const std::array extents{source.extents.x, source.extents.y, source.extents.z};
  std::array<double, 3> newExtents{};
  for (int i = 0; i < 3; ++i) {
    if (extents[i] <= 0) {  // a flat box; this axis needs no length of 1, since its extent stays 0
      output.axes[i] = Matrix4::TransformVector(tm, source.axes[i]);
      continue;
    }
    const double extent = std::isnan(extents[i]) ? 1 : extents[i];  // a damaged file's box stays finite
    const Vector3 fromCenterToSide = Matrix4::TransformVector(tm, source.axes[i] * extent);
    newExtents[i] = fromCenterToSide.length();
    const bool isFlattened = newExtents[i] == 0;  // by the matrix
    output.axes[i] = isFlattened ? fromCenterToSide : fromCenterToSide * (1 / newExtents[i]);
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
