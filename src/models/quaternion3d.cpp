#include "models/quaternion3d.h"

#include <cmath>
#include <glm/gtc/quaternion.hpp>
#include <nlohmann/json.hpp>

#include "runtime/log.h"
#include "runtime/record.h"

namespace models {

namespace {

constexpr double almost_zero = 1e-7;

glm::dquat toGlm(const Quaternion3D& q) { return {q.w, q.x, q.y, q.z}; }
Quaternion3D fromGlm(const glm::dquat& q) { return {q.x, q.y, q.z, q.w}; }

// Whether a quaternion of length 1 rotates nothing: x, y and z are 0 then.
bool isIdentity(const Quaternion3D& q) { return q.w == 1; }

}  // namespace

double Quaternion3D::modulo() const { return std::sqrt(x * x + y * y + z * z + w * w); }

std::string Quaternion3D::toString() const {
  using runtime::toText;
  return "Quat(" + toText(x) + ", " + toText(y) + ", " + toText(z) + ", " + toText(w) + ")";
}

Quaternion3D& Quaternion3D::setFromAxisAngle(double x, double y, double z, double angle) {
  const double sine = std::sin(angle / 2);
  const double cosine = std::cos(angle / 2);
  *this = {x * sine, y * sine, z * sine, cosine};
  return unify();  // if the axis doesn't have the length 1, this also changes the angle
}

Quaternion3D& Quaternion3D::setFromEuler(double ay, double az, double ax) {
  const Quaternion3D about_x = Quaternion3D().setFromAxisAngle(1, 0, 0, ax);
  const Quaternion3D about_y = Quaternion3D().setFromAxisAngle(0, 1, 0, ay);
  const Quaternion3D about_z = Quaternion3D().setFromAxisAngle(0, 0, 1, az);
  const Quaternion3D about_x_then_y = Multiply(about_y, about_x);  // applies the second factor first
  return *this = Multiply(about_z, about_x_then_y);
}

Quaternion3D& Quaternion3D::setFromDeltaRotation(Vector3 vec1, Vector3 vec2) {
  const Vector3 normal = CrossProduct(vec1, vec2);  // perpendicular to both, so it is the rotation's axis
  const double sine = normal.length();              // of the angle between them, since their length is 1
  // Equal directions need no rotation. Opposite ones could be rotated about many axes, so none is chosen.
  const bool are_parallel = sine < 0.0001;
  if (are_parallel) return setIdentity();

  const double cosine = DotProduct(vec1, vec2);
  const double half_angle = std::atan2(sine, cosine) / 2;
  const Vector3 axis = normal * (std::sin(half_angle) / sine);  // `normal / sine` has the length 1
  return *this = {axis.x, axis.y, axis.z, std::cos(half_angle)};
}

// The matrix of a rotation contains, for example, m[1][2] = 2yz + 2wx and m[2][1] = 2yz - 2wx. So their
// difference is 4wx. Returns 4wx, 4wy and 4wz.
static std::array<double, 3> fourWTimesXyz(const Matrix4::Raw& m) {
  return {m[1][2] - m[2][1], m[2][0] - m[0][2], m[0][1] - m[1][0]};
}

// Computes x, y and z from w, which has to be large enough to divide by it. `trace` is 4ww - 1.
static Quaternion3D rotationFromW(const Matrix4::Raw& m, double trace) {
  const double four_w = 2 * std::sqrt(trace + 1);
  const double factor = 1 / four_w;
  const auto [four_wx, four_wy, four_wz] = fourWTimesXyz(m);
  return {four_wx * factor, four_wy * factor, four_wz * factor, four_w / 4};
}

// Begins with the largest of x, y and z, since the others can be computed from it most precisely.
static Quaternion3D rotationFromLargest(const Matrix4::Raw& m) {
  int largest = 0;  // 0: x, 1: y, 2: z. The largest one also has the largest element on the diagonal.
  if (m[1][1] > m[0][0]) largest = 1;
  if (m[2][2] > m[largest][largest]) largest = 2;

  // If y is the largest one, for example, then i is y, j is z, and k is x.
  const int i = largest;
  const int j = (i + 1) % 3;
  const int k = (i + 2) % 3;
  const double four_y = 2 * std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1);  // 2 * sqrt(4yy)
  ASSERT(four_y != 0);
  std::array<double, 3> xyz{};
  xyz[i] = four_y / 4;
  xyz[j] = (m[i][j] + m[j][i]) / four_y;  // 4yz / 4y = z
  xyz[k] = (m[i][k] + m[k][i]) / four_y;  // 4yx / 4y = x
  const double w = fourWTimesXyz(m)[i] / four_y;
  return {xyz[0], xyz[1], xyz[2], w};
}

// Uses Shepperd's method, which never divides by a small number.
Quaternion3D& Quaternion3D::setFromMatrix(const Matrix4& mat) {
  const Matrix4::Raw m = Matrix4::ExtractRawMatrix(mat, /*row_major=*/true);
  const double trace = m[0][0] + m[1][1] + m[2][2];  // 4ww - 1, since xx + yy + zz + ww is 1
  const bool is_w_large = trace >= 0;
  if (is_w_large) return *this = rotationFromW(m, trace);
  return *this = rotationFromLargest(m);
}

Quaternion3D& Quaternion3D::setConjugate(const Quaternion3D& a) { return *this = {-a.x, -a.y, -a.z, a.w}; }

Quaternion3D& Quaternion3D::unify() {
  const double norm = modulo();
  if (norm < almost_zero) return setIdentity();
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

// Interpolates between two rotations at a constant speed (spherical linear interpolation).
Quaternion3D Quaternion3D::Slerp(const Quaternion3D& qa, const Quaternion3D& qb, double t) {
  if (isIdentity(qa) && isIdentity(qb)) return qa;
  const double dot = glm::dot(toGlm(qa), toGlm(qb));
  const double cosine = std::abs(dot);  // of the angle between the quaternions
  double weight_a = 1 - t;
  double weight_b = t;
  const bool are_almost_equal = 1 - cosine < almost_zero;  // then linear interpolation is precise enough
  if (!are_almost_equal) {
    const double angle = std::acos(cosine);
    const double sine = std::sin(angle);
    weight_a = std::sin(weight_a * angle) / sine;
    weight_b = std::sin(weight_b * angle) / sine;
  }
  if (dot < 0) weight_a = -weight_a;  // -qa is the same rotation as qa, but nearer to qb
  return fromGlm(toGlm(qa) * weight_a + toGlm(qb) * weight_b);
}

// Rotates a point about the origin.
Vector3 Quaternion3D::RotatePoint(const Quaternion3D& quat, Vector3 v) {
  const glm::dquat q = toGlm(quat);
  const glm::dquat point(0, v.x, v.y, v.z);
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
  output.element(3, 3) = 1;  // the last row and column are (0, 0, 0, 1)
  return output;
}

// Returns a matrix that scales first, then rotates, and moves last.
Matrix4 XForm3D::evalMatrix() const {
  Matrix4 rotation_and_position = Quaternion3D::MakeMatrix(rot);
  if (dsign != 1) rotation_and_position.appendScale(dsign, dsign, dsign);  // -1: a reflection
  rotation_and_position.appendTranslation(pos.x, pos.y, pos.z);
  const bool is_scaled = scale != Matrix4().setIdentity();
  if (!is_scaled) return rotation_and_position;
  return Matrix4::Multiply(scale, rotation_and_position);  // applies the scale first
}

}  // namespace models
