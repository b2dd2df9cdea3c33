#include "models/quaternion3d.h"

#include <cmath>
#include <glm/gtc/quaternion.hpp>
#include <nlohmann/json.hpp>

#include "runtime/log.h"
#include "runtime/record.h"

namespace models {

namespace {

constexpr double smallest = 1e-7;

glm::dquat toGlm(const Quaternion3D& q) { return {q.w, q.x, q.y, q.z}; }
Quaternion3D fromGlm(const glm::dquat& q) { return {q.x, q.y, q.z, q.w}; }

Quaternion3D combine(const Quaternion3D& a, double weight, const Quaternion3D& b, double other) {
  return {a.x * weight + b.x * other, a.y * weight + b.y * other, a.z * weight + b.z * other,
          a.w * weight + b.w * other};
}

}  // namespace

double Quaternion3D::modulo() const { return std::sqrt(x * x + y * y + z * z + w * w); }

std::string Quaternion3D::toString() const {
  using runtime::toText;
  return "Quat(" + toText(x) + ", " + toText(y) + ", " + toText(z) + ", " + toText(w) + ")";
}

Quaternion3D& Quaternion3D::setFromAxisAngle(double x, double y, double z, double angle) {
  const double s = std::sin(angle / 2);
  *this = {x * s, y * s, z * s, std::cos(angle / 2)};
  return unify();
}

Quaternion3D& Quaternion3D::setFromEuler(double ax, double ay, double az) {
  const auto turn = [](double x, double y, double z, double angle) {
    return Quaternion3D().setFromAxisAngle(x, y, z, angle);
  };
  return *this = Multiply(turn(0, 0, 1, ay), Multiply(turn(0, 1, 0, ax), turn(1, 0, 0, az)));
}

Quaternion3D& Quaternion3D::setFromDeltaRotation(Vector3 vec1, Vector3 vec2) {
  const Vector3 normal = CrossProduct(vec1, vec2);
  const double sine = normal.length();
  if (sine < 0.0001) return setIdentity();
  const double angle = std::atan2(sine, DotProduct(vec1, vec2));
  const Vector3 axis = normal * (std::sin(angle / 2) / sine);
  return *this = {axis.x, axis.y, axis.z, std::cos(angle / 2)};
}

Quaternion3D& Quaternion3D::setFromMatrix(const Matrix4& mat) {
  const auto m = Matrix4::ExtractRawMatrix(mat, true);
  const double trace = m[0][0] + m[1][1] + m[2][2];
  if (trace >= 0) {
    const double root = std::sqrt(trace + 1), k = 0.5 / root;
    return *this = {(m[1][2] - m[2][1]) * k, (m[2][0] - m[0][2]) * k, (m[0][1] - m[1][0]) * k, root / 2};
  }
  // Begins with the largest component, since the others can be computed from it most precisely.
  int i = m[1][1] > m[0][0] ? 1 : 0;
  if (m[2][2] > m[i][i]) i = 2;
  const int j = (i + 1) % 3, k = (i + 2) % 3;
  const double root = std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1);
  ASSERT(root != 0);
  std::array<double, 3> axis{};
  axis[i] = root / 2;
  axis[j] = (m[i][j] + m[j][i]) * 0.5 / root;
  axis[k] = (m[i][k] + m[k][i]) * 0.5 / root;
  return *this = {axis[0], axis[1], axis[2], (m[j][k] - m[k][j]) * 0.5 / root};
}

Quaternion3D& Quaternion3D::setConjugate(const Quaternion3D& a) { return *this = {-a.x, -a.y, -a.z, a.w}; }

Quaternion3D& Quaternion3D::unify() {
  const double norm = modulo();
  if (norm < smallest) return setIdentity();
  return *this = {x / norm, y / norm, z / norm, w / norm};
}

Quaternion3D& Quaternion3D::invert() { return setConjugate(*this).unify(); }

Quaternion3D Quaternion3D::Multiply(const Quaternion3D& a, const Quaternion3D& b) {
  return fromGlm(toGlm(a) * toGlm(b));
}

Quaternion3D Quaternion3D::RotateBy(const Quaternion3D& source, const Quaternion3D& rotation) {
  if (rotation.w == 1) return source;
  if (source.w == 1) return rotation;
  return Multiply(rotation, source).unify();
}

Quaternion3D Quaternion3D::Slerp(const Quaternion3D& qa, const Quaternion3D& qb, double t) {
  if (qa.w == 1 && qb.w == 1) return qa;
  const double dot = glm::dot(toGlm(qa), toGlm(qb)), cosine = std::abs(dot);
  double weight = 1 - t, other = t;
  if (1 - cosine >= smallest) {
    const double angle = std::acos(cosine), sine = std::sin(angle);
    weight = std::sin(weight * angle) / sine;
    other = std::sin(other * angle) / sine;
  }
  return combine(qa, dot < 0 ? -weight : weight, qb, other);
}

Vector3 Quaternion3D::RotatePoint(const Quaternion3D& quat, Vector3 v) {
  const glm::dquat q = toGlm(quat), turned = q * glm::dquat(0, v.x, v.y, v.z) * glm::conjugate(q);
  return {turned.x, turned.y, turned.z};
}

Matrix4 Quaternion3D::MakeMatrix(const Quaternion3D& unitquat) {
  if (unitquat.w == 1) return Matrix4().setIdentity();
  // For column vectors, so its columns become rows.
  const glm::dmat3 rotation = glm::mat3_cast(toGlm(unitquat));
  Matrix4 output;
  for (int row = 0; row < 3; ++row) {
    const auto& axis = rotation[row];
    Matrix4::SetRow3(output, {axis.x, axis.y, axis.z}, row);
  }
  output.column_major[15] = 1;
  return output;
}

Matrix4 XForm3D::evalMatrix() const {
  Matrix4 turned = Quaternion3D::MakeMatrix(rot);
  if (dsign != 1) turned.appendScale(dsign, dsign, dsign);
  return Matrix4::Multiply(scale, turned.appendTranslation(pos.x, pos.y, pos.z));
}

}  // namespace models
