// Rotations as quaternions, and transforms that are split into scale, rotation and position.
#pragma once

#include <string>

#include "models/matrix4.h"

namespace models {

class Quaternion3D {
 public:
  double x = 0, y = 0, z = 0, w = 1;

  bool operator==(const Quaternion3D&) const = default;
  double modulo() const;
  std::string toString() const;

  // These change the quaternion in place. Angles are in radians.
  Quaternion3D& setIdentity() { return *this = {}; }
  Quaternion3D& setFromAxisAngle(double x, double y, double z, double angle);
  // Rotates about X by ax, then about Y by ay, then about Z by az. The angle about X is the last parameter.
  Quaternion3D& setFromEuler(double ay, double az, double ax);
  // The rotation from vec1 to vec2, which have length 1
  Quaternion3D& setFromDeltaRotation(Vector3 vec1, Vector3 vec2);
  Quaternion3D& setFromMatrix(const Matrix4& mat);  // the matrix mustn't scale
  Quaternion3D& setConjugate(const Quaternion3D& a);
  Quaternion3D& unify();
  Quaternion3D& invert();

  // Applies b first, then a. Matrix4::Multiply does the opposite.
  static Quaternion3D Multiply(const Quaternion3D& a, const Quaternion3D& b);
  // Applies `source` first.
  static Quaternion3D RotateBy(const Quaternion3D& source, const Quaternion3D& rotation);
  static Quaternion3D Slerp(const Quaternion3D& qa, const Quaternion3D& qb, double t);
  static Vector3 RotatePoint(const Quaternion3D& quat, Vector3 v);
  static Matrix4 MakeMatrix(const Quaternion3D& unitquat);
};

struct XForm3D {
  double dsign = 1;  // -1 if the transform contains a reflection
  Matrix4 scale = Matrix4().setIdentity();
  Quaternion3D rot;
  Vector3 pos;

  bool operator==(const XForm3D&) const = default;
  void reset() { *this = {}; }
  Matrix4 evalMatrix() const;
};

}  // namespace models
