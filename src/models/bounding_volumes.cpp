#include "models/bounding_volumes.h"

#include <algorithm>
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
  constexpr std::array components{&Vector3::x, &Vector3::y, &Vector3::z};
  for (int i = 0; i < 3; ++i) {
    const double extent = source.extents.*components[i];
    // An axis without a size keeps a direction.
    const Vector3 axis = Matrix4::TransformVector(tm, source.axes[i] * (extent > 0 ? extent : 1));
    const double length = axis.length();
    const bool isFlat = extent <= 0 || length == 0;
    output.axes[i] = isFlat ? axis : axis * (1 / length);
    output.extents.*components[i] = isFlat ? 0 : length;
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
  const auto squaredScale = [&tm](int axis) { return Matrix4::ExtractRow3(tm, axis).lengthSquared(); };
  const double largestScale = std::sqrt(std::max({squaredScale(0), squaredScale(1), squaredScale(2)}));
  return {source.radius * largestScale, Matrix4::TransformPoint(tm, source.center)};
}

}  // namespace models
