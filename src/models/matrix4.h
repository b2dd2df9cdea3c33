// Transforms in space. In this library, a point is a row vector on the left of the matrix. So the first
// factor of a product is applied first, and a node's matrix in the world is its own matrix times its
// parent's. The first three rows are the transformed axes, the last one is the translation.
#pragma once

#include <array>

#include "core/vector3.h"

namespace models {

using core::Vector3;

class Matrix4 {
 public:
  static constexpr int translation_row = 3;
  std::array<double, 16> column_major{};  // element (row, column) at 4 * column + row

  bool operator==(const Matrix4&) const = default;
  double element(int row, int col) const { return column_major[4 * col + row]; }
  double& element(int row, int col) { return column_major[4 * col + row]; }
  Vector3 extractTranslation() const { return ExtractRow3(*this, translation_row); }

  // These change the matrix in place.
  Matrix4& setIdentity() { return *this = {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}}; }
  Matrix4& setZero() { return *this = {}; }
  Matrix4& setTranslation(double x, double y, double z);
  Matrix4& setRotateX(double radians);  // by the right-hand rule, like all rotations
  Matrix4& setRotateY(double radians);
  Matrix4& setRotateZ(double radians);
  Matrix4& appendScale(double xscale, double yscale, double zscale);  // scales the translation, too
  Matrix4& appendTranslation(double x, double y, double z);
  Matrix4& multiply(const Matrix4& mat) { return *this = Multiply(*this, mat); }
  Matrix4& premultiply(const Matrix4& mat) { return *this = Multiply(mat, *this); }
  Matrix4& transpose();
  Matrix4& transpose3x3();
  Matrix4& invert();

  static Matrix4 Multiply(const Matrix4& a, const Matrix4& b);  // applies a first, then b
  static Vector3 TransformVector(const Matrix4& tm, Vector3 vec);
  static Vector3 TransformPoint(const Matrix4& tm, Vector3 pt);

  static Vector3 ExtractRow3(const Matrix4& source, int row_idx);
  static Vector3 ExtractColumn3(const Matrix4& source, int col_idx);
  static void SetRow3(Matrix4& output, Vector3 source, int row_idx);
  static void SetColumn3(Matrix4& output, Vector3 source, int col_idx);
  using Raw = std::array<std::array<double, 4>, 4>;
  static Raw ExtractRawMatrix(const Matrix4& source, bool row_major);

  // Returns the view matrix, which transforms into the eye's space. There, x points right, y up and z
  // forward, which mirrors the world.
  static Matrix4 MakeLookAtMatrix(Vector3 eye, Vector3 target, Vector3 world_up);
  // Projections expect points in the eye's space, and return depths from 0 to 1. The angles of view are in
  // radians, from one edge of the picture to the other.
  static Matrix4 MakePerspectiveProjection(double near_plane, double far_plane, double fov_vert,
                                           double fov_horiz);
  static Matrix4 MakeOrthoProjection(double near_plane, double far_plane, double width, double height);

  // Scales the axes, which are the first three rows, to length 1.
  static Matrix4 RemoveScaling(const Matrix4& source);
  // Makes the columns of the upper 3x3 matrix perpendicular to each other (Gram-Schmidt process).
  static Matrix4& OrthogonalizeInplace(Matrix4& mat);

  // These interpolate element by element. Lerp3x3 leaves out the translation.
  static Matrix4 Lerp3x3(const Matrix4& a, const Matrix4& b, double t);
  static Matrix4 Lerp3x4(const Matrix4& a, const Matrix4& b, double t);
  static double LerpScalingMatrixDeterminantSign(double dsign1, double dsign2, double t) {
    return t > 0.5 ? dsign2 : dsign1;
  }
};

}  // namespace models
