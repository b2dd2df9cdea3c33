#include <numbers>

#include "models/bezier_spline3d.h"
#include "models/bounding_volumes.h"
#include "near.h"
#include "runtime/log.h"

namespace models {
namespace {

using testing::ElementsAre;

constexpr double quarterTurn = std::numbers::pi / 2;

Matrix4 movedBy(double x, double y, double z) { return Matrix4().setIdentity().setTranslation(x, y, z); }
Quaternion3D rotationAbout(double x, double y, double z, double angle) {
  return Quaternion3D().setFromAxisAngle(x, y, z, angle);
}

// A quarter turn about the z axis leads from x to y.
TEST(Matrix4, firstFactorOfAMatrixProductIsAppliedFirst) {
  const Matrix4 turn = Matrix4().setRotateZ(quarterTurn), move = movedBy(5, 0, 0);
  EXPECT_THAT(Matrix4::TransformPoint(Matrix4::Multiply(turn, move), {1, 0, 0}), Near(5, 1, 0))
      << "turned to (0, 1, 0), then moved";
  EXPECT_THAT(Matrix4::TransformPoint(Matrix4(turn).premultiply(move), {1, 0, 0}), Near(0, 1 + 5, 0))
      << "moved to (6, 0, 0), then turned";
  EXPECT_THAT(Matrix4::TransformVector(Matrix4(turn).multiply(move), {1, 0, 0}), Near(0, 1, 0))
      << "directions are only turned";
  EXPECT_EQ(movedBy(1, 0, 0).appendScale(2, 2, 2).extractTranslation(), (Vector3{2 * 1, 0, 0}))
      << "moved, then scaled";
}

TEST(Matrix4, invertedMatrixUndoesTheMatrix) {
  const Matrix4 turn = Matrix4().setRotateZ(quarterTurn), move = movedBy(5, 0, 0);
  EXPECT_THAT(Matrix4(turn).multiply(move).multiply(Matrix4(turn).multiply(move).invert()),
              SameMatrix(Matrix4().setIdentity()));
}

TEST(Matrix4, rotationIsTransposedLikeTheWholeMatrix) {
  const Matrix4 turn = Matrix4().setRotateZ(quarterTurn);
  EXPECT_EQ(Matrix4(turn).transpose3x3(), Matrix4(turn).transpose());
}

// The camera is at z = 5 and looks at the origin. In its view, x points right, y up, and z forward instead of
// backward.
TEST(Matrix4, viewMatrixMirrorsTheWorld) {
  const Matrix4 view = Matrix4::MakeLookAtMatrix({0, 0, 5}, {}, {0, 1, 0});
  EXPECT_THAT(Matrix4::TransformPoint(view, {1, 0, 0}), Near(1, 0, 5));
  EXPECT_THAT(Matrix4::TransformPoint(view, {0, 2, 1}), Near(0, 2, 5 - 1));
}

// Both projections show what is from 2 to 10 away. They lead to x and y from -1 to 1, and to z from 0 to 1.
TEST(Matrix4, cornersOfTheVisibleSpaceAreProjectedToOnes) {
  // At a distance of 10, the edges are at y = 10 * tan(90° / 2) = 10, and at x = 10 * 2 = 20.
  const Matrix4 perspective = Matrix4::MakePerspectiveProjection(
      /*near_plane=*/2, /*far_plane=*/10, /*fov_vert=*/quarterTurn, /*fov_horiz=*/2 * std::atan(2));
  const Vector3 farCorner = Matrix4::TransformPoint(perspective, {20, 10, 10});
  EXPECT_THAT(farCorner * 0.1, Near(1, 1, 1)) << "the result has to be divided by the distance";
  EXPECT_THAT(Matrix4::TransformPoint(perspective, {0, 0, 2}), Near(0, 0, 0));

  const Matrix4 orthographic = Matrix4::MakeOrthoProjection(2, 10, /*width=*/8, /*height=*/4);
  EXPECT_THAT(Matrix4::TransformPoint(orthographic, {8 / 2, -4 / 2, 10}), Near(1, -1, 1));
  EXPECT_THAT(Matrix4::TransformPoint(orthographic, {0, 0, 2}), Near(0, 0, 0));
}

TEST(Matrix4, scaleAndSkewAreRemovedFromAMatrix) {
  const Matrix4 turn = Matrix4().setRotateX(0.5).multiply(Matrix4().setRotateY(1));
  const Matrix4 scaled = Matrix4().setIdentity().appendScale(2, 3, 4).multiply(turn);
  EXPECT_THAT(Matrix4::RemoveScaling(scaled), SameMatrix(turn));
  Matrix4 orthogonal = scaled;
  Matrix4::OrthogonalizeInplace(orthogonal);
  EXPECT_THAT(Matrix4(orthogonal).multiply(Matrix4(orthogonal).transpose()),
              SameMatrix(Matrix4().setIdentity()))
      << "the transposed matrix should undo a mere rotation";
}

TEST(Matrix4, matricesAreInterpolatedWithOrWithoutTheirTranslation) {
  const Matrix4 from = movedBy(1, 0, 0), to = movedBy(3, 0, 0);
  EXPECT_EQ(Matrix4::Lerp3x3(from, to, 0.5).extractTranslation(), Vector3()) << "3x3 has no translation";
  EXPECT_EQ(Matrix4::Lerp3x4(from, to, 0.5).extractTranslation(), (Vector3{(1 + 3) / 2, 0, 0}));
}

// The sign is -1 for a matrix that mirrors, otherwise 1.
TEST(Matrix4, signOfAScaleChangesAfterHalfTheInterpolation) {
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5), 1);
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5000001), -1);
}

// Quaternions are multiplied in the opposite order to matrices: the second factor is applied first.
TEST(Quaternion3D, quaternionsRotateLikeMatrices) {
  const Quaternion3D a = rotationAbout(1, 2, 0, 0.7), b = rotationAbout(0, -1, 3, 2);
  const Vector3 point{1, 2, 3};
  const Matrix4 aThenB = Matrix4::Multiply(Quaternion3D::MakeMatrix(a), Quaternion3D::MakeMatrix(b));
  EXPECT_THAT(Quaternion3D::MakeMatrix(Quaternion3D::Multiply(b, a)), SameMatrix(aThenB));
  EXPECT_THAT(Quaternion3D::RotateBy(a, b), SameRotation(Quaternion3D::Multiply(b, a)));
  EXPECT_THAT(Quaternion3D::RotatePoint(a, point),
              NearTo(Matrix4::TransformVector(Quaternion3D::MakeMatrix(a), point), 1e-9));
  EXPECT_THAT(Quaternion3D::MakeMatrix(rotationAbout(0, 0, 1, 0.3)), SameMatrix(Matrix4().setRotateZ(0.3)));
  EXPECT_THAT(Quaternion3D::Multiply(a, Quaternion3D(a).invert()), SameRotation(Quaternion3D()))
      << "the inverse should undo a rotation";
}

TEST(Quaternion3D, quaternionIsRestoredFromItsMatrix) {
  // One rotation for each component of a quaternion that may be the largest
  for (const Quaternion3D& q : {rotationAbout(1, 2, 0, 0.7), rotationAbout(1, 0.1, 0, 3),
                                rotationAbout(0, 1, 0.1, 3), rotationAbout(0.1, 0, 1, 3)})
    EXPECT_THAT(Quaternion3D().setFromMatrix(Quaternion3D::MakeMatrix(q)), SameRotation(q));
}

// The angles are those about Y, Z and X, in this order.
TEST(Quaternion3D, quaternionIsMadeFromEulerAngles) {
  const auto euler = [](double aboutY, double aboutZ, double aboutX) {
    return Quaternion3D().setFromEuler(aboutY, aboutZ, aboutX);
  };
  EXPECT_THAT(euler(0.4, 0, 0), SameRotation(rotationAbout(0, 1, 0, 0.4)));
  EXPECT_THAT(euler(0, 0.4, 0), SameRotation(rotationAbout(0, 0, 1, 0.4)));
  EXPECT_THAT(euler(0, 0, 0.4), SameRotation(rotationAbout(1, 0, 0, 0.4)));
  EXPECT_THAT(Quaternion3D::RotatePoint(euler(quarterTurn, 0, quarterTurn), {0, 1, 0}), Near(1, 0, 0))
      << "the rotation about X is applied first: from y to z, and then to x";
}

TEST(Quaternion3D, quaternionLeadsFromOneDirectionToAnother) {
  const auto rotationBetween = [](Vector3 from, Vector3 to) {
    return Quaternion3D().setFromDeltaRotation(from, to);
  };
  EXPECT_THAT(rotationBetween({1, 0, 0}, {0, 1, 0}), SameRotation(rotationAbout(0, 0, 1, quarterTurn)));
  const Vector3 almostOpposite = Vector3{-1, 0.1, 0}.normalized();
  EXPECT_THAT(Quaternion3D::RotatePoint(rotationBetween({1, 0, 0}, almostOpposite), {1, 0, 0}),
              NearTo(almostOpposite, 1e-9));
  EXPECT_EQ(rotationBetween({1, 0, 0}, {-1, 0, 0}), Quaternion3D())
      << "opposite directions have no single axis, so nothing is rotated";
}

TEST(Quaternion3D, quaternionsOfAnyLengthCanBeNormalizedAndInverted) {
  const Quaternion3D noRotation;  // w = 1
  EXPECT_EQ((Quaternion3D{0, 0, 0, 1e-8}.unify()), noRotation);
  EXPECT_EQ((Quaternion3D{0, 0, 0, 2}.invert()), noRotation);
}

TEST(Quaternion3D, slerpTakesTheShorterWay) {
  const Quaternion3D start, end = rotationAbout(0, 0, 1, quarterTurn);
  const Quaternion3D negativeEnd{-end.x, -end.y, -end.z, -end.w};  // the same rotation
  EXPECT_THAT(Quaternion3D::Slerp(start, end, 0.5), SameRotation(rotationAbout(0, 0, 1, quarterTurn / 2)));
  EXPECT_THAT(Quaternion3D::Slerp(start, negativeEnd, 0.25),
              SameRotation(rotationAbout(0, 0, 1, quarterTurn / 4)));
  EXPECT_NEAR(Quaternion3D::Slerp(end, negativeEnd, 0.3).w, negativeEnd.w, 1e-9)
      << "the result has the sign of the second quaternion";
}

// A quarter turn about the z axis leads from x to y.
TEST(XForm3D, transformScalesThenRotatesThenMoves) {
  XForm3D xform;
  EXPECT_EQ(xform.evalMatrix(), Matrix4().setIdentity());
  xform.scale.appendScale(2, 1, 1);
  xform.rot = rotationAbout(0, 0, 1, quarterTurn);
  xform.pos = {0, 0, 7};
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), {1, 0, 0}), Near(0, 2, 7));
  xform.dsign = -1;
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), {1, 0, 0}), Near(0, -2, 7))
      << "a negative sign mirrors before the movement";
}

// A box has a center, three axes and its extent along each of them: half of its size.
TEST(BoundingVolumes, boxIsTransformedByAMatrix) {
  OBB3D flatBox;
  flatBox.extents = {1, 2, 0};
  const OBB3D movedAndDoubled = OBB3D::Transform(movedBy(1, 0, 0).appendScale(2, 2, 2), flatBox);
  EXPECT_EQ(movedAndDoubled.extents, (Vector3{2 * 1, 2 * 2, 0}));
  EXPECT_EQ(movedAndDoubled.center, (Vector3{2 * 1, 0, 0}));
  EXPECT_THAT(movedAndDoubled.axes, ElementsAre(Near(1, 0, 0), Near(0, 1, 0), Near(0, 0, 2)))
      << "axes keep a length of 1, except where the box is flat: there, the length doesn't matter";
}

TEST(BoundingVolumes, axisAlignedBoxContainsAllCornersOfABox) {
  OBB3D cube;
  cube.extents = {1, 1, 1};
  const auto corners = cube.extractCorners();
  EXPECT_EQ(corners[0], (Vector3{1, 1, 1}));
  EXPECT_EQ(corners[2], (Vector3{-1, -1, 1}));
  EXPECT_EQ(corners[5], (Vector3{1, -1, -1}));

  AABB3D around;
  around.setFromOBB(OBB3D::Transform(Matrix4().setRotateZ(quarterTurn / 2), cube));
  EXPECT_THAT(around.maxs, Near(std::sqrt(2), std::sqrt(2), 1)) << "half the diagonal of a square";
  EXPECT_THAT(around.mins, NearTo(-around.maxs, 1e-9));
  around.setFromOBB(OBB3D::Transform(movedBy(3, 0, 0).appendScale(1, 0, 1), cube));
  EXPECT_EQ(around, (AABB3D{{3 - 1, 0, -1}, {3 + 1, 0, 1}})) << "scaled to nothing along y";
}

TEST(BoundingVolumes, boundingSphereGrowsWithTheLargestScale) {
  const BoundingSphere3D sphere{/*radius=*/2, /*center=*/{1, 1, 0}};
  const auto scaled = BoundingSphere3D::Transform(Matrix4().setIdentity().appendScale(1, 3, 2), sphere);
  EXPECT_EQ(scaled.radius, 3 * 2);
  EXPECT_EQ(scaled.center, (Vector3{1, 3 * 1, 0}));
}

// A spline runs from 0 to 1, at constant speed. This one is a straight line with a length of 3.
TEST(BezierSpline3D, splinePassesThroughItsKnotsAtConstantSpeed) {
  BezierSpline3D spline;
  EXPECT_THROW(spline.evalPosition(0), runtime::AssertionError) << "it has no knots yet";
  spline.setWithKnots(std::array<Vector3, 3>{{{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}});
  EXPECT_NEAR(spline.length(), 3, 1e-9);
  EXPECT_THAT(spline.evalPosition(1 / 3.), Near(1, 0, 0));
  EXPECT_THROW(spline.setWithKnots(std::array<Vector3, 1>{}), runtime::AssertionError) << "a single knot";
  EXPECT_EQ(spline.evalPosition(1), (Vector3{3, 0, 0})) << "the spline hasn't changed";
  EXPECT_THROW(spline.evalPosition(1.01), runtime::AssertionError) << "beyond the end";
}

// The circle begins at (1, 0) and leads to (0, 1) first. A quarter of it ends there.
TEST(BezierSpline3D, splineThroughTwelvePointsIsAlmostACircle) {
  std::vector<Vector3> knots;
  for (int i = 0; i <= 12; ++i) {
    const double angle = i * quarterTurn / 3;
    knots.push_back({std::cos(angle), std::sin(angle), 0});
  }
  BezierSpline3D circle;
  circle.setWithKnots(std::array<Vector3, 2>{{{0, 0, 0}, {3, 0, 0}}});  // is replaced by the circle
  circle.setWithKnots(knots);
  for (int i = 0; i <= 12; ++i)
    EXPECT_THAT(circle.evalPosition(i / 12.), NearTo(knots[i], 0.02)) << "knot " << i;
  EXPECT_THAT(circle.evalTangent(0.25), Near(-1, 0, 0, 0.01));
  const Vector3 towardsTheCenter{0, -1, 0};
  EXPECT_GT(DotProduct(circle.evalNormal(0.25), towardsTheCenter), 0.7)
      << "the normal should point to the center, with a tolerance of 45 degrees";
}

// A straight line with a length of 3, which is measured in steps
TEST(BezierFunction3D, curveLengthIncludesTheLastPartialStep) {
  BezierFunction3D line;
  line.setFromEnds({}, {3, 0, 0}, {3, 0, 0}, {3, 0, 0});
  EXPECT_NEAR(line.computePartialLength(0, 1, /*dt=*/0.01), 3, 1e-9);
  EXPECT_NEAR(line.computePartialLength(0.5, 0.75, /*dt=*/0.2), 0.25 * 3, 1e-9);
  EXPECT_THAT(line.getDerivative(0.3), Near(3, 0, 0)) << "constant speed";
  EXPECT_THAT(line.get2ndDerivative(0.3), Near(0, 0, 0));
}

}  // namespace
}  // namespace models
