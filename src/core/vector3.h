// Three-dimensional vectors.
#pragma once

#include <cmath>
#include <string>

namespace core {

struct Vector3 {
  double x = 0, y = 0, z = 0;

  bool operator==(const Vector3&) const = default;
  constexpr Vector3 operator+(Vector3 other) const { return {x + other.x, y + other.y, z + other.z}; }
  constexpr Vector3 operator-(Vector3 other) const { return {x - other.x, y - other.y, z - other.z}; }
  constexpr Vector3 operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  constexpr Vector3 operator-() const { return *this * -1; }

  constexpr double lengthSquared() const { return x * x + y * y + z * z; }
  double length() const { return std::sqrt(lengthSquared()); }
  Vector3 normalized() const { return *this * (1 / length()); }
  std::string toString() const;  // "Vector3(1, 0.5, -2)"
};

constexpr double DotProduct(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr Vector3 CrossProduct(Vector3 a, Vector3 b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline double Distance(Vector3 a, Vector3 b) { return (a - b).length(); }
constexpr Vector3 Lerp(Vector3 a, Vector3 b, double t) { return a * (1 - t) + b * t; }

// These project a vector onto an axis or a plane. The axis, or the normal of the plane, has to have length 1.
constexpr Vector3 ProjectToAxis(Vector3 v, Vector3 axis) { return axis * DotProduct(v, axis); }
constexpr Vector3 ProjectToPlane(Vector3 v, Vector3 normal) { return v - ProjectToAxis(v, normal); }
// `angle` is in radians.
inline Vector3 RotateVectorAroundAxis(Vector3 v, Vector3 axis, double angle) {
  const Vector3 alongAxis = ProjectToAxis(v, axis);  // this part doesn't change
  const Vector3 acrossAxis = ProjectToPlane(v, axis);
  return alongAxis + acrossAxis * std::cos(angle) + CrossProduct(axis, v) * std::sin(angle);
}

}  // namespace core
