#include "models/matrix4.h"

#include <bit>
#include <cmath>
#include <glm/mat4x4.hpp>
#include <glm/matrix.hpp>
#include <utility>

namespace models {

namespace {

// Both contain the same 16 numbers in the same order.
glm::dmat4 toGlm(const Matrix4& matrix) { return std::bit_cast<glm::dmat4>(matrix.column_major); }
Matrix4 fromGlm(const glm::dmat4& matrix) { return {std::bit_cast<std::array<double, 16>>(matrix)}; }

enum Axis { AXIS_X, AXIS_Y, AXIS_Z };

}  // namespace

Matrix4& Matrix4::setTranslation(double x, double y, double z) {
  SetRow3(*this, {x, y, z}, translation_row);
  return *this;
}

// Returns the rotation that turns the axis `from` towards the axis `to`.
static Matrix4 rotationFromTo(Axis from, Axis to, double radians) {
  const double cosine = std::cos(radians);
  const double sine = std::sin(radians);
  Matrix4 matrix = Matrix4().setIdentity();
  // The rows are the turned axes, such as x = (cosine, sine, 0) and y = (-sine, cosine, 0).
  matrix.element(from, from) = cosine;
  matrix.element(from, to) = sine;
  matrix.element(to, from) = -sine;
  matrix.element(to, to) = cosine;
  return matrix;
}

// A rotation about x turns the y axis towards the z axis, and so on.
Matrix4& Matrix4::setRotateX(double radians) { return *this = rotationFromTo(AXIS_Y, AXIS_Z, radians); }
Matrix4& Matrix4::setRotateY(double radians) { return *this = rotationFromTo(AXIS_Z, AXIS_X, radians); }
Matrix4& Matrix4::setRotateZ(double radians) { return *this = rotationFromTo(AXIS_X, AXIS_Y, radians); }

Matrix4& Matrix4::appendScale(double xscale, double yscale, double zscale) {
  for (int row = 0; row < 4; ++row) {  // the three axes and the translation
    const auto [x, y, z] = ExtractRow3(*this, row);
    const Vector3 scaled{x * xscale, y * yscale, z * zscale};
    SetRow3(*this, scaled, row);
  }
  return *this;
}

Matrix4& Matrix4::appendTranslation(double x, double y, double z) {
  const Vector3 sum = extractTranslation() + Vector3{x, y, z};
  SetRow3(*this, sum, translation_row);
  return *this;
}

Matrix4& Matrix4::transpose() { return *this = fromGlm(glm::transpose(toGlm(*this))); }

Matrix4& Matrix4::transpose3x3() {
  std::swap(element(0, 1), element(1, 0));
  std::swap(element(0, 2), element(2, 0));
  std::swap(element(1, 2), element(2, 1));
  return *this;
}

Matrix4& Matrix4::invert() { return *this = fromGlm(glm::inverse(toGlm(*this))); }

Matrix4 Matrix4::Multiply(const Matrix4& a, const Matrix4& b) { return fromGlm(toGlm(a) * toGlm(b)); }

// Multiplies a row vector by the matrix: each new coordinate is the dot product with one column.
Vector3 Matrix4::TransformVector(const Matrix4& tm, Vector3 vec) {
  const double x = DotProduct(ExtractColumn3(tm, 0), vec);
  const double y = DotProduct(ExtractColumn3(tm, 1), vec);
  const double z = DotProduct(ExtractColumn3(tm, 2), vec);
  return {x, y, z};
}

Vector3 Matrix4::TransformPoint(const Matrix4& tm, Vector3 pt) {
  return TransformVector(tm, pt) + tm.extractTranslation();
}

Vector3 Matrix4::ExtractRow3(const Matrix4& source, int row_idx) {
  return {source.element(row_idx, 0), source.element(row_idx, 1), source.element(row_idx, 2)};
}

Vector3 Matrix4::ExtractColumn3(const Matrix4& source, int col_idx) {
  return {source.element(0, col_idx), source.element(1, col_idx), source.element(2, col_idx)};
}

void Matrix4::SetRow3(Matrix4& output, Vector3 source, int row_idx) {
  output.element(row_idx, 0) = source.x;
  output.element(row_idx, 1) = source.y;
  output.element(row_idx, 2) = source.z;
}

void Matrix4::SetColumn3(Matrix4& output, Vector3 source, int col_idx) {
  output.element(0, col_idx) = source.x;
  output.element(1, col_idx) = source.y;
  output.element(2, col_idx) = source.z;
}

// Returns a list of the matrix's rows, or of its columns.
Matrix4::Raw Matrix4::ExtractRawMatrix(const Matrix4& source, bool row_major) {
  Raw raw;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      const double value = source.element(row, column);
      if (row_major) {
        raw[row][column] = value;
      } else {
        raw[column][row] = value;
      }
    }
  }
  return raw;
}

Matrix4 Matrix4::MakeLookAtMatrix(Vector3 eye, Vector3 target, Vector3 world_up) {
  const Vector3 forward = (target - eye).normalized();
  const Vector3 right = CrossProduct(forward, world_up).normalized();
  const Vector3 up = CrossProduct(right, forward);

  Matrix4 view = Matrix4().setIdentity();
  SetColumn3(view, right, 0);
  SetColumn3(view, up, 1);
  SetColumn3(view, forward, 2);
  // Moves the eye to the origin.
  view.setTranslation(-DotProduct(right, eye), -DotProduct(up, eye), -DotProduct(forward, eye));
  return view;
}

Matrix4 Matrix4::MakePerspectiveProjection(double near_plane, double far_plane, double fov_vert,
                                           double fov_horiz) {
  const double x_scale = 1 / std::tan(fov_horiz / 2);
  const double y_scale = 1 / std::tan(fov_vert / 2);
  const double depth_scale = far_plane / (far_plane - near_plane);
  const double depth_offset = -depth_scale * near_plane;
  // Each line is a column of the matrix, and computes one coordinate. The device then divides x', y' and z'
  // by w'. So distant objects are drawn smaller, and depths are 0 at the near plane and 1 at the far one.
  return {{x_scale, 0, 0, 0,                 // x' = x_scale * x
           0, y_scale, 0, 0,                 // y' = y_scale * y
           0, 0, depth_scale, depth_offset,  // z' = depth_scale * z + depth_offset
           0, 0, 1, 0}};                     // w' = z
}

Matrix4 Matrix4::MakeOrthoProjection(double near_plane, double far_plane, double width, double height) {
  const double depth = far_plane - near_plane;
  // Each line is a column of the matrix, and computes one coordinate.
  return {{2 / width, 0, 0, 0,                    // x' = 2 * x / width
           0, 2 / height, 0, 0,                   // y' = 2 * y / height
           0, 0, 1 / depth, -near_plane / depth,  // z' = (z - near_plane) / depth
           0, 0, 0, 1}};                          // w' = 1
}

Matrix4 Matrix4::RemoveScaling(const Matrix4& source) {
  Matrix4 output = source;
  for (int row = 0; row < 3; ++row) {
    const Vector3 axis = ExtractRow3(source, row);
    SetRow3(output, axis.normalized(), row);
  }
  return output;
}

Matrix4& Matrix4::OrthogonalizeInplace(Matrix4& mat) {
  const Vector3 first = ExtractColumn3(mat, 0).normalized();

  // What remains of the second column after removing its part in the direction of the first one
  const Vector3 old_second = ExtractColumn3(mat, 1);
  const Vector3 second = core::ProjectToPlane(old_second, first).normalized();

  const Vector3 old_third = ExtractColumn3(mat, 2);
  const Vector3 along_first = core::ProjectToAxis(old_third, first);
  const Vector3 along_second = core::ProjectToAxis(old_third, second);
  const Vector3 third = (old_third - along_first - along_second).normalized();

  SetColumn3(mat, first, 0);
  SetColumn3(mat, second, 1);
  SetColumn3(mat, third, 2);
  return mat;
}

Matrix4 Matrix4::Lerp3x3(const Matrix4& a, const Matrix4& b, double t) {
  return Lerp3x4(a, b, t).setTranslation(0, 0, 0);
}

Matrix4 Matrix4::Lerp3x4(const Matrix4& a, const Matrix4& b, double t) {
  Matrix4 output;
  // The first three columns have 12 elements. The fourth one is always (0, 0, 0, 1).
  for (int i = 0; i < 12; ++i) output.column_major[i] = a.column_major[i] * (1 - t) + b.column_major[i] * t;
  output.column_major[15] = 1;
  return output;
}

}  // namespace models
