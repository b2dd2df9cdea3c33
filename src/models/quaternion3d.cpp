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

// For quaternions of length 1
bool isIdentity(const Quaternion3D& q) { return q.w == 1; }

}  // namespace

double Quaternion3D::modulo() const { return std::sqrt(x * x + y * y + z * z + w * w); }

std::string Quaternion3D::toString() const {
  using runtime::toText;
  return "Quat(" + toText(x) + ", " + toText(y) + ", " + toText(z) + ", " + toText(w) + ")";
}

Quaternion3D& Quaternion3D::setFromAxisAngle(double x, double y, double z, double angle) {
  const double sine = std::sin(angle / 2);
  *this = {x * sine, y * sine, z * sine, std::cos(angle / 2)};
  return unify();
}

Quaternion3D& Quaternion3D::setFromEuler(double ax, double ay, double az) {
  // Callers pass the angles in this order, whatever the parameters are called.
  const double angleAboutY = ax, angleAboutZ = ay, angleAboutX = az;
  const Quaternion3D aboutX = Quaternion3D().setFromAxisAngle(1, 0, 0, angleAboutX),
                     aboutY = Quaternion3D().setFromAxisAngle(0, 1, 0, angleAboutY),
                     aboutZ = Quaternion3D().setFromAxisAngle(0, 0, 1, angleAboutZ);
  return *this = Multiply(aboutZ, Multiply(aboutY, aboutX));
}

Quaternion3D& Quaternion3D::setFromDeltaRotation(Vector3 vec1, Vector3 vec2) {
  const Vector3 normal = CrossProduct(vec1, vec2);
  const double sine = normal.length();
  // Between opposite directions, any axis would do, so none is chosen.
  const bool haveNoAxis = sine < 0.0001;
  if (haveNoAxis) return setIdentity();
  const double angle = std::atan2(sine, DotProduct(vec1, vec2));
  const Vector3 axis = normal * (std::sin(angle / 2) / sine);
  return *this = {axis.x, axis.y, axis.z, std::cos(angle / 2)};
}

// Uses Shepperd's method.
Quaternion3D& Quaternion3D::setFromMatrix(const Matrix4& mat) {
  const auto m = Matrix4::ExtractRawMatrix(mat, /*row_major=*/true);
  // The matrix of a rotation contains m[1][2] = 2yz + 2wx and m[2][1] = 2yz - 2wx. Their difference is 4wx.
  const std::array fourWTimesXyz{m[1][2] - m[2][1], m[2][0] - m[0][2], m[0][1] - m[1][0]};
  const double trace = m[0][0] + m[1][1] + m[2][2];  // 4ww - 1, since xx + yy + zz + ww is 1
  if (trace >= 0) {                                  // w is large enough to divide by it
    const double fourW = 2 * std::sqrt(trace + 1), factor = 1 / fourW;
    const auto [fourWX, fourWY, fourWZ] = fourWTimesXyz;
    return *this = {fourWX * factor, fourWY * factor, fourWZ * factor, fourW / 4};
  }
  // Begins with the largest of x, y and z, since the others can be computed from it most precisely.
  int largest = m[1][1] > m[0][0] ? 1 : 0;
  if (m[2][2] > m[largest][largest]) largest = 2;
  const int i = largest, j = (i + 1) % 3, k = (i + 2) % 3;                         // such as y, z and x
  const double fourTimesLargest = 2 * std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1);  // 2 * sqrt(4yy)
  ASSERT(fourTimesLargest != 0);
  std::array<double, 3> xyz{};
  xyz[i] = fourTimesLargest / 4;
  xyz[j] = (m[i][j] + m[j][i]) / fourTimesLargest;  // if y is the largest one: 4yz / 4y = z
  xyz[k] = (m[i][k] + m[k][i]) / fourTimesLargest;
  return *this = {xyz[0], xyz[1], xyz[2], fourWTimesXyz[i] / fourTimesLargest};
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
  if (isIdentity(rotation)) return source;
  if (isIdentity(source)) return rotation;
  return Multiply(rotation, source).unify();
}

Quaternion3D Quaternion3D::Slerp(const Quaternion3D& qa, const Quaternion3D& qb, double t) {
  if (isIdentity(qa) && isIdentity(qb)) return qa;
  const double dot = glm::dot(toGlm(qa), toGlm(qb)), cosine = std::abs(dot);
  double weightA = 1 - t, weightB = t;
  const bool areAlmostEqual = 1 - cosine < smallest;  // then linear interpolation is precise enough
  if (!areAlmostEqual) {
    const double angle = std::acos(cosine), sine = std::sin(angle);
    weightA = std::sin(weightA * angle) / sine;
    weightB = std::sin(weightB * angle) / sine;
  }
  if (dot < 0) weightA = -weightA;  // -qa is the same rotation as qa, but nearer to qb
  return fromGlm(toGlm(qa) * weightA + toGlm(qb) * weightB);
}

Vector3 Quaternion3D::RotatePoint(const Quaternion3D& quat, Vector3 v) {
  const glm::dquat q = toGlm(quat), point(0, v.x, v.y, v.z);
  const glm::dquat turned = q * point * glm::conjugate(q);
  return {turned.x, turned.y, turned.z};
}

Matrix4 Quaternion3D::MakeMatrix(const Quaternion3D& unitquat) {
  if (isIdentity(unitquat)) return Matrix4().setIdentity();
  // GLM's rotation is for column vectors, and Matrix4 for row vectors. So each column becomes a row.
  const glm::dmat3 rotation = glm::mat3_cast(toGlm(unitquat));
  Matrix4 output;
  for (int i = 0; i < 3; ++i) {
    const glm::dvec3& column = rotation[i];
    Matrix4::SetRow3(output, {column.x, column.y, column.z}, i);
  }
  output.column_major[15] = 1;  // the last row and column are (0, 0, 0, 1)
  return output;
}

Matrix4 XForm3D::evalMatrix() const {
  Matrix4 rotationAndPosition = Quaternion3D::MakeMatrix(rot);
  if (dsign != 1) rotationAndPosition.appendScale(dsign, dsign, dsign);  // -1: a reflection
  rotationAndPosition.appendTranslation(pos.x, pos.y, pos.z);
  return Matrix4::Multiply(scale, rotationAndPosition);  // applies the scale first
}

}  // namespace models
