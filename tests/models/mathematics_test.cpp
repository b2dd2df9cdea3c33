#include <numbers>

#include "models/bezier_spline3d.h"
#include "models/bounding_volumes.h"
#include "near.h"
#include "runtime/log.h"

namespace models {
namespace {

using testing::ElementsAre;

constexpr double quarter = std::numbers::pi / 2;

Matrix4 moved(double x, double y, double z) { return Matrix4().setIdentity().setTranslation(x, y, z); }
Quaternion3D turned(double x, double y, double z, double angle) {
  return Quaternion3D().setFromAxisAngle(x, y, z, angle);
}

TEST(Matrix4, firstFactorOfAMatrixProductIsAppliedFirst) {
  const Matrix4 turn = Matrix4().setRotateZ(quarter), move = moved(5, 0, 0);
  EXPECT_THAT(Matrix4::TransformPoint(Matrix4::Multiply(turn, move), {1, 0, 0}), Near(5, 1, 0));
  EXPECT_THAT(Matrix4::TransformPoint(Matrix4(turn).premultiply(move), {1, 0, 0}), Near(0, 6, 0));
  EXPECT_THAT(Matrix4::TransformVector(Matrix4(turn).multiply(move), {1, 0, 0}), Near(0, 1, 0));
  EXPECT_THAT(Matrix4(turn).multiply(move).multiply(Matrix4(turn).multiply(move).invert()),
              SameMatrix(Matrix4().setIdentity()));
  EXPECT_EQ(moved(1, 0, 0).appendScale(2, 2, 2).extractTranslation(), (Vector3{2, 0, 0}));
  EXPECT_EQ(Matrix4(turn).transpose3x3(), Matrix4(turn).transpose());
}

TEST(Matrix4, viewMatrixMirrorsTheWorld) {
  const Matrix4 view = Matrix4::MakeLookAtMatrix({0, 0, 5}, {}, {0, 1, 0});
  EXPECT_THAT(Matrix4::TransformPoint(view, {1, 0, 0}), Near(1, 0, 5));
  EXPECT_THAT(Matrix4::TransformPoint(view, {0, 2, 1}), Near(0, 2, 4));

  const Matrix4 perspective = Matrix4::MakePerspectiveProjection(2, 10, quarter, 2 * std::atan(2));
  const Vector3 far = Matrix4::TransformPoint(perspective, {20, 10, 10});
  EXPECT_THAT(far * 0.1, Near(1, 1, 1));
  EXPECT_THAT(Matrix4::TransformPoint(perspective, {0, 0, 2}), Near(0, 0, 0));
  const Matrix4 flat = Matrix4::MakeOrthoProjection(2, 10, 8, 4);
  EXPECT_THAT(Matrix4::TransformPoint(flat, {4, -2, 10}), Near(1, -1, 1));
  EXPECT_THAT(Matrix4::TransformPoint(flat, {0, 0, 2}), Near(0, 0, 0));
}

TEST(Matrix4, scaleAndSkewAreRemovedFromAMatrix) {
  const Matrix4 turn = Matrix4().setRotateX(0.5).multiply(Matrix4().setRotateY(1));
  const Matrix4 scaled = Matrix4().setIdentity().appendScale(2, 3, 4).multiply(turn);
  EXPECT_THAT(Matrix4::RemoveScaling(scaled), SameMatrix(turn));
  Matrix4 skewed = scaled;
  Matrix4::OrthogonalizeInplace(skewed);
  EXPECT_THAT(Matrix4(skewed).multiply(Matrix4(skewed).transpose()), SameMatrix(Matrix4().setIdentity()));

  EXPECT_EQ(Matrix4::Lerp3x3(moved(1, 0, 0), moved(3, 0, 0), 0.5).extractTranslation(), Vector3());
  EXPECT_EQ(Matrix4::Lerp3x4(moved(1, 0, 0), moved(3, 0, 0), 0.5).extractTranslation(), (Vector3{2, 0, 0}));
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5), 1);
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5000001), -1);
}

TEST(Quaternion3D, quaternionsRotateLikeMatrices) {
  const Quaternion3D a = turned(1, 2, 0, 0.7), b = turned(0, -1, 3, 2);
  const Vector3 point{1, 2, 3};
  const Matrix4 both = Matrix4::Multiply(Quaternion3D::MakeMatrix(a), Quaternion3D::MakeMatrix(b));
  EXPECT_THAT(Quaternion3D::MakeMatrix(Quaternion3D::Multiply(b, a)), SameMatrix(both));
  EXPECT_THAT(Quaternion3D::RotateBy(a, b), SameRotation(Quaternion3D::Multiply(b, a)));
  EXPECT_THAT(Quaternion3D::RotatePoint(a, point),
              NearTo(Matrix4::TransformVector(Quaternion3D::MakeMatrix(a), point), 1e-9));
  EXPECT_THAT(Quaternion3D::MakeMatrix(turned(0, 0, 1, 0.3)), SameMatrix(Matrix4().setRotateZ(0.3)));
  EXPECT_THAT(Quaternion3D::Multiply(a, Quaternion3D(a).invert()), SameRotation(Quaternion3D()));

  // One rotation for each component of a quaternion that may be the largest
  for (const Quaternion3D& q : {a, turned(1, 0.1, 0, 3), turned(0, 1, 0.1, 3), turned(0.1, 0, 1, 3)})
    EXPECT_THAT(Quaternion3D().setFromMatrix(Quaternion3D::MakeMatrix(q)), SameRotation(q));
}

TEST(Quaternion3D, quaternionIsMadeFromAnglesOrDirections) {
  const auto euler = [](double x, double y, double z) { return Quaternion3D().setFromEuler(x, y, z); };
  EXPECT_THAT(euler(0.4, 0, 0), SameRotation(turned(0, 1, 0, 0.4)));
  EXPECT_THAT(euler(0, 0.4, 0), SameRotation(turned(0, 0, 1, 0.4)));
  EXPECT_THAT(euler(0, 0, 0.4), SameRotation(turned(1, 0, 0, 0.4)));
  EXPECT_THAT(Quaternion3D::RotatePoint(euler(quarter, 0, quarter), {0, 1, 0}), Near(1, 0, 0))
      << "the rotation about X is applied first";

  const auto between = [](Vector3 a, Vector3 b) { return Quaternion3D().setFromDeltaRotation(a, b); };
  EXPECT_THAT(between({1, 0, 0}, {0, 1, 0}), SameRotation(turned(0, 0, 1, quarter)));
  const Vector3 back = Vector3{-1, 0.1, 0}.normalized();
  EXPECT_THAT(Quaternion3D::RotatePoint(between({1, 0, 0}, back), {1, 0, 0}), NearTo(back, 1e-9));
  EXPECT_EQ(between({1, 0, 0}, {-1, 0, 0}), Quaternion3D());
  EXPECT_EQ((Quaternion3D{0, 0, 0, 1e-8}.unify()), Quaternion3D());
  EXPECT_EQ((Quaternion3D{0, 0, 0, 2}.invert()), Quaternion3D());
}

TEST(Quaternion3D, slerpTakesTheShorterWay) {
  const Quaternion3D a, b = turned(0, 0, 1, quarter), opposite{-b.x, -b.y, -b.z, -b.w};
  EXPECT_THAT(Quaternion3D::Slerp(a, b, 0.5), SameRotation(turned(0, 0, 1, quarter / 2)));
  EXPECT_THAT(Quaternion3D::Slerp(a, opposite, 0.25), SameRotation(turned(0, 0, 1, quarter / 4)));
  const Quaternion3D end = Quaternion3D::Slerp(b, opposite, 0.3);
  EXPECT_NEAR(end.w, opposite.w, 1e-9) << "the result has the sign of the second quaternion";
}

TEST(XForm3D, transformScalesThenRotatesThenMoves) {
  XForm3D xform;
  EXPECT_EQ(xform.evalMatrix(), Matrix4().setIdentity());
  xform.scale.appendScale(2, 1, 1);
  xform.rot = turned(0, 0, 1, quarter);
  xform.pos = {0, 0, 7};
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), {1, 0, 0}), Near(0, 2, 7));
  xform.dsign = -1;
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), {1, 0, 0}), Near(0, -2, 7));
}

TEST(BoundingVolumes, boundingVolumesAreTransformedByMatrices) {
  OBB3D box;
  box.extents = {1, 2, 0};
  const OBB3D grown = OBB3D::Transform(moved(1, 0, 0).appendScale(2, 2, 2), box);
  EXPECT_EQ(grown.extents, (Vector3{2, 4, 0}));
  EXPECT_EQ(grown.center, (Vector3{2, 0, 0}));
  EXPECT_THAT(grown.axes, ElementsAre(Near(1, 0, 0), Near(0, 1, 0), Near(0, 0, 2)));

  box.extents = {1, 1, 1};
  const auto corners = box.extractCorners();
  EXPECT_EQ(corners[0], (Vector3{1, 1, 1}));
  EXPECT_EQ(corners[2], (Vector3{-1, -1, 1}));
  EXPECT_EQ(corners[5], (Vector3{1, -1, -1}));
  AABB3D around;
  around.setFromOBB(OBB3D::Transform(Matrix4().setRotateZ(quarter / 2), box));
  EXPECT_THAT(around.maxs, Near(std::sqrt(2), std::sqrt(2), 1));
  EXPECT_THAT(around.mins, NearTo(-around.maxs, 1e-9));
  around.setFromOBB(OBB3D::Transform(moved(3, 0, 0).appendScale(1, 0, 1), box));
  EXPECT_EQ(around, (AABB3D{{2, 0, -1}, {4, 0, 1}})) << "scaled to nothing along y";

  const auto sphere =
      BoundingSphere3D::Transform(Matrix4().setIdentity().appendScale(1, 3, 2), {2, {1, 1, 0}});
  EXPECT_EQ(sphere.radius, 6);
  EXPECT_EQ(sphere.center, (Vector3{1, 3, 0}));
}

TEST(BezierSpline3D, splinePassesThroughItsKnotsAtConstantSpeed) {
  BezierSpline3D spline;
  EXPECT_THROW(spline.evalPosition(0), runtime::AssertionError);
  spline.setWithKnots(std::array<Vector3, 3>{{{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}});
  EXPECT_NEAR(spline.length(), 3, 1e-9);
  EXPECT_THAT(spline.evalPosition(1 / 3.), Near(1, 0, 0));
  EXPECT_THROW(spline.setWithKnots(std::array<Vector3, 1>{}), runtime::AssertionError);
  EXPECT_EQ(spline.evalPosition(1), (Vector3{3, 0, 0})) << "the spline hasn't changed";
  EXPECT_THROW(spline.evalPosition(1.01), runtime::AssertionError);

  // A circle that consists of twelve curves
  std::vector<Vector3> knots;
  for (int i = 0; i <= 12; ++i) knots.push_back({std::cos(i * quarter / 3), std::sin(i * quarter / 3), 0});
  spline.setWithKnots(knots);
  for (int i = 0; i <= 12; ++i)
    EXPECT_THAT(spline.evalPosition(i / 12.), NearTo(knots[i], 0.02)) << "knot " << i;
  EXPECT_THAT(spline.evalTangent(0.25), Near(-1, 0, 0, 0.01));
  EXPECT_GT(DotProduct(spline.evalNormal(0.25), {0, -1, 0}), 0.7);
}

TEST(BezierFunction3D, curveLengthIncludesTheLastPartialStep) {
  BezierFunction3D line;
  line.setFromEnds({}, {3, 0, 0}, {3, 0, 0}, {3, 0, 0});
  EXPECT_NEAR(line.computePartialLength(0, 1, 0.01), 3, 1e-9);
  EXPECT_NEAR(line.computePartialLength(0.5, 0.75, 0.2), 0.75, 1e-9);
  EXPECT_THAT(line.getDerivative(0.3), Near(3, 0, 0));
  EXPECT_THAT(line.get2ndDerivative(0.3), Near(0, 0, 0));
}

}  // namespace
}  // namespace models
