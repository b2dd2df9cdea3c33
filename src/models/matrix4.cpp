#include "models/matrix4.h"

#include <bit>
#include <cmath>
#include <glm/mat4x4.hpp>
#include <glm/matrix.hpp>
#include <utility>

namespace models {

namespace {

glm::dmat4 toGlm(const Matrix4& matrix) { return std::bit_cast<glm::dmat4>(matrix.column_major); }
Matrix4 fromGlm(const glm::dmat4& matrix) { return {std::bit_cast<std::array<double, 16>>(matrix)}; }

enum Axis { AXIS_X, AXIS_Y, AXIS_Z };

}  // namespace

Matrix4& Matrix4::setTranslation(double x, double y, double z) {
  SetRow3(*this, {x, y, z}, translationRow);
  return *this;
}

// Turns one axis towards another one. For example, a rotation about x turns y towards z.
static Matrix4 makeRotation(Axis turned, Axis other, double radians) {
  const double cosine = std::cos(radians), sine = std::sin(radians);
  Matrix4 matrix = Matrix4().setIdentity();
  // The rows are the turned axes, such as x = (cosine, sine, 0) and y = (-sine, cosine, 0).
  matrix.element(turned, turned) = cosine;
  matrix.element(turned, other) = sine;
  matrix.element(other, turned) = -sine;
  matrix.element(other, other) = cosine;
  return matrix;
}

Matrix4& Matrix4::setRotateX(double radians) { return *this = makeRotation(AXIS_Y, AXIS_Z, radians); }
Matrix4& Matrix4::setRotateY(double radians) { return *this = makeRotation(AXIS_Z, AXIS_X, radians); }
Matrix4& Matrix4::setRotateZ(double radians) { return *this = makeRotation(AXIS_X, AXIS_Y, radians); }

Matrix4& Matrix4::appendScale(double xscale, double yscale, double zscale) {
  for (int row = 0; row < 4; ++row) {  // the axes and the translation
    const auto [x, y, z] = ExtractRow3(*this, row);
    SetRow3(*this, {x * xscale, y * yscale, z * zscale}, row);
  }
  return *this;
}

Matrix4& Matrix4::appendTranslation(double x, double y, double z) {
  SetRow3(*this, extractTranslation() + Vector3{x, y, z}, translationRow);
  return *this;
}

Matrix4& Matrix4::transpose() { return *this = fromGlm(glm::transpose(toGlm(*this))); }

Matrix4& Matrix4::transpose3x3() {
  std::swap(column_major[1], column_major[4]);
  std::swap(column_major[2], column_major[8]);
  std::swap(column_major[6], column_major[9]);
  return *this;
}

Matrix4& Matrix4::invert() { return *this = fromGlm(glm::inverse(toGlm(*this))); }

Matrix4 Matrix4::Multiply(const Matrix4& a, const Matrix4& b) { return fromGlm(toGlm(a) * toGlm(b)); }

Vector3 Matrix4::TransformVector(const Matrix4& tm, Vector3 vec) {
  return {DotProduct(ExtractColumn3(tm, 0), vec), DotProduct(ExtractColumn3(tm, 1), vec),
          DotProduct(ExtractColumn3(tm, 2), vec)};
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

Matrix4::Raw Matrix4::ExtractRawMatrix(const Matrix4& source, bool row_major) {
  Raw raw;
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) raw[i][k] = row_major ? source.element(i, k) : source.element(k, i);
  }
  return raw;
}

Matrix4 Matrix4::MakeLookAtMatrix(Vector3 eye, Vector3 target, Vector3 world_up) {
  const Vector3 forward = (target - eye).normalized(), right = CrossProduct(forward, world_up).normalized(),
                up = CrossProduct(right, forward);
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
  // After the division by the distance, depths are 0 at the near plane and 1 at the far one.
  const double depthScale = far_plane / (far_plane - near_plane);
  return {{1 / std::tan(fov_horiz / 2), 0, 0, 0,        //
           0, 1 / std::tan(fov_vert / 2), 0, 0,         //
           0, 0, depthScale, -depthScale * near_plane,  //
           0, 0, 1, 0}};
}

Matrix4 Matrix4::MakeOrthoProjection(double near_plane, double far_plane, double width, double height) {
  // Written column by column. The third line, for example, means z' = (z - near_plane) / depth.
  const double depth = far_plane - near_plane;
  return {{2 / width, 0, 0, 0,                    //
           0, 2 / height, 0, 0,                   //
           0, 0, 1 / depth, -near_plane / depth,  //
           0, 0, 0, 1}};
}

Matrix4 Matrix4::RemoveScaling(const Matrix4& source) {
  Matrix4 output = source;
  for (int row = 0; row < 3; ++row) SetRow3(output, ExtractRow3(source, row).normalized(), row);
  return output;
}

Matrix4& Matrix4::OrthogonalizeInplace(Matrix4& mat) {
  const Vector3 first = ExtractColumn3(mat, 0).normalized();
  const Vector3 second = core::ProjectToPlane(ExtractColumn3(mat, 1), first).normalized();
  const Vector3 old = ExtractColumn3(mat, 2);
  const Vector3 third =
      (old - core::ProjectToAxis(old, first) - core::ProjectToAxis(old, second)).normalized();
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
  for (int i = 0; i < 12; ++i) output.column_major[i] = a.column_major[i] * (1 - t) + b.column_major[i] * t;
  output.column_major[15] = 1;  // the fourth column is always (0, 0, 0, 1)
  return output;
}

}  // namespace models
