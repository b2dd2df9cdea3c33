#include "models/bounding_volumes.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace models {

std::array<Vector3, 8> OBB3D::extractCorners() const {
  // From the centre to the middle of a side
  const Vector3 x = axes[0] * extents.x;
  const Vector3 y = axes[1] * extents.y;
  const Vector3 z = axes[2] * extents.z;

  const Vector3 front = center + z;
  const Vector3 back = center - z;
  return {front + x + y, front + x - y, front - x - y, front - x + y,
          back + x + y,  back + x - y,  back - x - y,  back - x + y};
}

// `axis` has the length 1, and `extent` is half the box's size in its direction. If the matrix scales the
// box, only the extent changes.
static void transformAxis(const Matrix4& tm, Vector3& axis, double& extent) {
  const bool is_flat = extent <= 0;
  if (is_flat) {
    extent = 0;
    axis = Matrix4::TransformVector(tm, axis);  // its length doesn't matter then
    return;
  }

  if (std::isnan(extent)) extent = 1;  // keeps a damaged box finite
  const Vector3 center_to_side = Matrix4::TransformVector(tm, axis * extent);
  extent = center_to_side.length();
  axis = center_to_side;
  if (extent != 0) axis = axis * (1 / extent);  // gives it the length 1 again
}

OBB3D OBB3D::Transform(const Matrix4& tm, const OBB3D& source) {
  OBB3D output = source;
  output.center = Matrix4::TransformPoint(tm, source.center);
  transformAxis(tm, output.axes[0], output.extents.x);
  transformAxis(tm, output.axes[1], output.extents.y);
  transformAxis(tm, output.axes[2], output.extents.z);
  return output;
}

// Sets the smallest box along the coordinate axes that contains all corners of the other box.
void AABB3D::setFromOBB(const OBB3D& obb) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  mins = {infinity, infinity, infinity};
  maxs = {-infinity, -infinity, -infinity};
  for (const Vector3& corner : obb.extractCorners()) {
    mins = {std::min(mins.x, corner.x), std::min(mins.y, corner.y), std::min(mins.z, corner.z)};
    maxs = {std::max(maxs.x, corner.x), std::max(maxs.y, corner.y), std::max(maxs.z, corner.z)};
  }
}

BoundingSphere3D BoundingSphere3D::Transform(const Matrix4& tm, const BoundingSphere3D& source) {
  // The first three rows are the transformed axes. Their lengths are the scales in these directions.
  const double x_scale_squared = Matrix4::ExtractRow3(tm, 0).lengthSquared();
  const double y_scale_squared = Matrix4::ExtractRow3(tm, 1).lengthSquared();
  const double z_scale_squared = Matrix4::ExtractRow3(tm, 2).lengthSquared();
  const double largest_scale = std::sqrt(std::max({x_scale_squared, y_scale_squared, z_scale_squared}));

  const Vector3 center = Matrix4::TransformPoint(tm, source.center);
  return {.radius = source.radius * largest_scale, .center = center};
}

}  // namespace models
