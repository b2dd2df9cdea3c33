#include "models/bounding_volumes.h"

#include <algorithm>
#include <limits>

namespace models {

std::array<Vector3, 8> OBB3D::extractCorners() const {
  const Vector3 a = axes[0] * extents.x, b = axes[1] * extents.y, c = axes[2] * extents.z;
  const Vector3 front = center + c, back = center - c;
  return {front + a + b, front + a - b, front - a - b, front - a + b,
          back + a + b,  back + a - b,  back - a - b,  back - a + b};
}

OBB3D OBB3D::Transform(const Matrix4& tm, const OBB3D& source) {
  OBB3D output;
  output.center = Matrix4::TransformPoint(tm, source.center);
  constexpr std::array sizes{&Vector3::x, &Vector3::y, &Vector3::z};
  for (int i = 0; i < 3; ++i) {
    const double extent = source.extents.*sizes[i];
    output.axes[i] = Matrix4::TransformVector(tm, source.axes[i] * (extent > 0 ? extent : 1));
    const double length = output.axes[i].length();
    if (extent <= 0 || length == 0) continue;  // the box has no size along this axis
    output.extents.*sizes[i] = length;
    output.axes[i] = output.axes[i] * (1 / length);
  }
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
  const auto scale = [&tm](int axis) { return Matrix4::ExtractRow3(tm, axis).lengthSquared(); };
  return {source.radius * std::sqrt(std::max({scale(0), scale(1), scale(2)})),
          Matrix4::TransformPoint(tm, source.center)};
}

}  // namespace models
