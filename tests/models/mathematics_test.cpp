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
  const Matrix4 turn = Matrix4().setRotateZ(quarterTurn);
  const Matrix4 move = movedBy(5, 0, 0);
  const Vector3 point{1, 0, 0};

  const Matrix4 turnThenMove = Matrix4::Multiply(turn, move);
  EXPECT_THAT(Matrix4::TransformPoint(turnThenMove, point), Near(5, 1, 0))
      << "turned to (0, 1, 0), then moved";

  const Matrix4 moveThenTurn = Matrix4(turn).premultiply(move);
  EXPECT_THAT(Matrix4::TransformPoint(moveThenTurn, point), Near(0, 1 + 5, 0))
      << "moved to (6, 0, 0), then turned";

  EXPECT_THAT(Matrix4::TransformVector(turnThenMove, {1, 0, 0}), Near(0, 1, 0))
      << "directions are only turned";

  const Matrix4 moveThenDouble = movedBy(1, 0, 0).appendScale(2, 2, 2);
  EXPECT_EQ(moveThenDouble.extractTranslation(), (Vector3{2 * 1, 0, 0}));
}

TEST(Matrix4, invertedMatrixUndoesTheMatrix) {
  const Matrix4 turnThenMove = Matrix4().setRotateZ(quarterTurn).multiply(movedBy(5, 0, 0));
  const Matrix4 inverse = Matrix4(turnThenMove).invert();

  const Matrix4 identity = Matrix4().setIdentity();
  EXPECT_THAT(Matrix4::Multiply(turnThenMove, inverse), SameMatrix(identity));
}

// transpose3x3 leaves out the last row and column. Those of a rotation don't change when they are transposed.
TEST(Matrix4, rotationIsTransposedLikeTheWholeMatrix) {
  const Matrix4 turn = Matrix4().setRotateZ(quarterTurn);

  EXPECT_EQ(Matrix4(turn).transpose3x3(), Matrix4(turn).transpose());
}

// The camera is at z = 5 and looks at the origin. In its view, x points right, y up, and z forward instead of
// backward.
TEST(Matrix4, viewMatrixMirrorsTheWorld) {
  const Matrix4 view = Matrix4::MakeLookAtMatrix(/*eye=*/{0, 0, 5}, /*target=*/{}, /*world_up=*/{0, 1, 0});

  EXPECT_THAT(Matrix4::TransformPoint(view, {1, 0, 0}), Near(1, 0, 5)) << "5 in front of the camera";
  EXPECT_THAT(Matrix4::TransformPoint(view, {0, 2, 1}), Near(0, 2, 5 - 1)) << "1 nearer to the camera";
}

// Both projections show what is from 2 to 10 away. They lead to x and y from -1 to 1, and to z from 0 to 1.
TEST(Matrix4, cornersOfTheVisibleSpaceAreProjectedToOnes) {
  const Vector3 nearestPoint{0, 0, 2};  // in the middle of the picture

  const Matrix4 perspective = Matrix4::MakePerspectiveProjection(
      /*near_plane=*/2, /*far_plane=*/10, /*fov_vert=*/quarterTurn, /*fov_horiz=*/2 * std::atan(2));
  // At a distance of 10, the edges are at y = 10 * tan(90° / 2) = 10, and at x = 10 * 2 = 20.
  const Vector3 farUpperRightCorner{20, 10, 10};
  EXPECT_THAT(Matrix4::TransformPoint(perspective, farUpperRightCorner) * (1 / 10.), Near(1, 1, 1))
      << "the result has to be divided by the distance";
  EXPECT_THAT(Matrix4::TransformPoint(perspective, nearestPoint), Near(0, 0, 0));

  const Matrix4 orthographic = Matrix4::MakeOrthoProjection(2, 10, /*width=*/8, /*height=*/4);
  const Vector3 farLowerRightCorner{8 / 2, -4 / 2, 10};
  EXPECT_THAT(Matrix4::TransformPoint(orthographic, farLowerRightCorner), Near(1, -1, 1));
  EXPECT_THAT(Matrix4::TransformPoint(orthographic, nearestPoint), Near(0, 0, 0));
}

TEST(Matrix4, scaleIsRemovedFromAMatrix) {
  const Matrix4 turn = Matrix4().setRotateX(0.5).multiply(Matrix4().setRotateY(1));
  const Matrix4 scaledAndTurned = Matrix4().setIdentity().appendScale(2, 3, 4).multiply(turn);

  EXPECT_THAT(Matrix4::RemoveScaling(scaledAndTurned), SameMatrix(turn));
}

// If a turned square is stretched, its angles change: it is skewed.
TEST(Matrix4, scaleAndSkewAreRemovedFromAMatrix) {
  const Matrix4 turn = Matrix4().setRotateX(0.5).multiply(Matrix4().setRotateY(1));
  // Without the second turn, the matrix's columns would still be perpendicular to each other.
  Matrix4 matrix = Matrix4(turn).appendScale(2, 3, 4).multiply(turn);

  Matrix4::OrthogonalizeInplace(matrix);

  // Only a mere rotation is undone by its transposed matrix.
  const Matrix4 transposed = Matrix4(matrix).transpose();
  const Matrix4 identity = Matrix4().setIdentity();
  EXPECT_THAT(Matrix4::Multiply(matrix, transposed), SameMatrix(identity));
}

TEST(Matrix4, matricesAreInterpolatedWithOrWithoutTheirTranslation) {
  const Matrix4 from = movedBy(1, 0, 0);
  const Matrix4 to = movedBy(3, 0, 0);

  const Matrix4 halfwayWithoutTranslation = Matrix4::Lerp3x3(from, to, 0.5);
  EXPECT_EQ(halfwayWithoutTranslation.extractTranslation(), (Vector3{0, 0, 0}));

  const Matrix4 halfway = Matrix4::Lerp3x4(from, to, 0.5);
  EXPECT_EQ(halfway.extractTranslation(), (Vector3{(1 + 3) / 2, 0, 0}));
}

// The sign is -1 for a matrix that mirrors, otherwise 1.
TEST(Matrix4, signOfAScaleChangesAfterHalfTheInterpolation) {
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5), 1);
  EXPECT_EQ(Matrix4::LerpScalingMatrixDeterminantSign(1, -1, 0.5000001), -1);
}

// Quaternions are multiplied in the opposite order to matrices: the second factor is applied first.
TEST(Quaternion3D, quaternionsRotateLikeMatrices) {
  const Quaternion3D a = rotationAbout(1, 2, 0, 0.7);
  const Quaternion3D b = rotationAbout(0, -1, 3, 2);
  const Matrix4 matrixOfA = Quaternion3D::MakeMatrix(a);
  const Matrix4 matrixOfB = Quaternion3D::MakeMatrix(b);

  const Quaternion3D aThenB = Quaternion3D::Multiply(b, a);
  EXPECT_THAT(Quaternion3D::MakeMatrix(aThenB), SameMatrix(Matrix4::Multiply(matrixOfA, matrixOfB)));
  EXPECT_THAT(Quaternion3D::RotateBy(a, b), SameRotation(aThenB));

  const Vector3 point{1, 2, 3};
  EXPECT_THAT(Quaternion3D::RotatePoint(a, point), NearTo(Matrix4::TransformVector(matrixOfA, point), 1e-9));

  const Quaternion3D aboutZ = rotationAbout(0, 0, 1, 0.3);
  EXPECT_THAT(Quaternion3D::MakeMatrix(aboutZ), SameMatrix(Matrix4().setRotateZ(0.3)));
}

TEST(Quaternion3D, invertedQuaternionUndoesTheRotation) {
  const Quaternion3D rotation = rotationAbout(1, 2, 0, 0.7);
  const Quaternion3D inverse = Quaternion3D(rotation).invert();

  const Quaternion3D noRotation;
  EXPECT_THAT(Quaternion3D::Multiply(rotation, inverse), SameRotation(noRotation));
}

TEST(Quaternion3D, quaternionIsRestoredFromItsMatrix) {
  const Quaternion3D rotations[] = {rotationAbout(1, 2, 0, 0.7),   // w is the largest component
                                    rotationAbout(1, 0.1, 0, 3),   // x
                                    rotationAbout(0, 1, 0.1, 3),   // y
                                    rotationAbout(0.1, 0, 1, 3)};  // z
  for (const Quaternion3D& rotation : rotations) {
    const Matrix4 matrix = Quaternion3D::MakeMatrix(rotation);
    EXPECT_THAT(Quaternion3D().setFromMatrix(matrix), SameRotation(rotation));
  }
}

// The angles are those about Y, Z and X, in this order.
TEST(Quaternion3D, quaternionIsMadeFromEulerAngles) {
  const auto euler = [](double aboutY, double aboutZ, double aboutX) {
    return Quaternion3D().setFromEuler(aboutY, aboutZ, aboutX);
  };

  EXPECT_THAT(euler(0.4, 0, 0), SameRotation(rotationAbout(0, 1, 0, 0.4)));
  EXPECT_THAT(euler(0, 0.4, 0), SameRotation(rotationAbout(0, 0, 1, 0.4)));
  EXPECT_THAT(euler(0, 0, 0.4), SameRotation(rotationAbout(1, 0, 0, 0.4)));

  const Quaternion3D aboutYAndX = euler(quarterTurn, 0, quarterTurn);
  EXPECT_THAT(Quaternion3D::RotatePoint(aboutYAndX, {0, 1, 0}), Near(1, 0, 0))
      << "the rotation about X is applied first: from y to z, and then to x";
}

TEST(Quaternion3D, quaternionLeadsFromOneDirectionToAnother) {
  const auto rotationBetween = [](Vector3 from, Vector3 to) {
    return Quaternion3D().setFromDeltaRotation(from, to);
  };
  const Vector3 start{1, 0, 0};

  const Quaternion3D fromXToY = rotationBetween(start, {0, 1, 0});
  EXPECT_THAT(fromXToY, SameRotation(rotationAbout(0, 0, 1, quarterTurn)));

  const Vector3 almostOpposite = Vector3{-1, 0.1, 0}.normalized();
  const Quaternion3D almostHalfATurn = rotationBetween(start, almostOpposite);
  EXPECT_THAT(Quaternion3D::RotatePoint(almostHalfATurn, start), NearTo(almostOpposite, 1e-9));

  const Quaternion3D noRotation;
  EXPECT_EQ(rotationBetween(start, {-1, 0, 0}), noRotation)
      << "opposite directions have no single axis, so nothing is rotated";
}

// A rotation is a quaternion with the length 1.
TEST(Quaternion3D, quaternionsOfAnyLengthCanBeNormalizedAndInverted) {
  const Quaternion3D noRotation{0, 0, 0, 1};
  Quaternion3D tooShort{1e-8, 0, 0, 0};
  Quaternion3D tooLong{0, 0, 0, 2};

  EXPECT_EQ(tooShort.unify(), noRotation) << "its direction is only a rounding error";
  EXPECT_EQ(tooLong.invert(), noRotation) << "the inverse should have the length 1";
}

TEST(Quaternion3D, slerpTakesTheShorterWay) {
  const Quaternion3D start;  // no rotation
  const Quaternion3D end = rotationAbout(0, 0, 1, quarterTurn);
  const Quaternion3D negativeEnd{-end.x, -end.y, -end.z, -end.w};  // the same rotation

  const Quaternion3D half = rotationAbout(0, 0, 1, quarterTurn / 2);
  EXPECT_THAT(Quaternion3D::Slerp(start, end, 0.5), SameRotation(half));

  const Quaternion3D quarter = rotationAbout(0, 0, 1, quarterTurn / 4);
  EXPECT_THAT(Quaternion3D::Slerp(start, negativeEnd, 0.25), SameRotation(quarter));
  EXPECT_NEAR(Quaternion3D::Slerp(end, negativeEnd, 0.3).w, negativeEnd.w, 1e-9)
      << "the result has the sign of the second quaternion";
}

// A quarter turn about the z axis leads from x to y.
TEST(XForm3D, transformScalesThenRotatesThenMoves) {
  const Vector3 point{1, 0, 0};
  XForm3D xform;
  EXPECT_EQ(xform.evalMatrix(), Matrix4().setIdentity()) << "at first, it changes nothing";

  xform.scale.appendScale(2, 1, 1);
  xform.rot = rotationAbout(0, 0, 1, quarterTurn);
  xform.pos = {0, 0, 7};
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), point), Near(0, 2, 7))
      << "scaled to (2, 0, 0), turned to (0, 2, 0), then moved";

  xform.dsign = -1;
  EXPECT_THAT(Matrix4::TransformPoint(xform.evalMatrix(), point), Near(0, -2, 7))
      << "a negative sign mirrors before the movement";
}

// A box has a center, three axes and its extent along each of them: half of its size.
TEST(BoundingVolumes, boxIsTransformedByAMatrix) {
  OBB3D flatBox;
  flatBox.extents = {1, 2, 0};
  const Matrix4 moveThenDouble = movedBy(1, 0, 0).appendScale(2, 2, 2);

  const OBB3D movedAndDoubled = OBB3D::Transform(moveThenDouble, flatBox);

  EXPECT_EQ(movedAndDoubled.extents, (Vector3{2 * 1, 2 * 2, 0}));
  EXPECT_EQ(movedAndDoubled.center, (Vector3{2 * 1, 0, 0}));
  const auto [xAxis, yAxis, zAxis] = movedAndDoubled.axes;
  EXPECT_THAT(xAxis, Near(1, 0, 0)) << "axes should keep the length 1";
  EXPECT_THAT(yAxis, Near(0, 1, 0));
  EXPECT_THAT(zAxis, Near(0, 0, 2)) << "where the box is flat, the axis is doubled instead of the extent";
}

// A cube around the origin, whose edges have a length of 2
OBB3D makeCube() {
  OBB3D cube;
  cube.extents = {1, 1, 1};  // half of its size
  return cube;
}

TEST(BoundingVolumes, cornersOfABoxAreListedFromFrontToBack) {
  const std::array<Vector3, 8> corners{{{1, 1, 1},  // the front
                                        {1, -1, 1},
                                        {-1, -1, 1},
                                        {-1, 1, 1},
                                        {1, 1, -1},  // the back, in the same order
                                        {1, -1, -1},
                                        {-1, -1, -1},
                                        {-1, 1, -1}}};

  EXPECT_EQ(makeCube().extractCorners(), corners);
}

// The box is a cube around the origin, whose edges have a length of 2.
TEST(BoundingVolumes, axisAlignedBoxContainsAllCornersOfABox) {
  AABB3D around;

  const Matrix4 eighthOfATurn = Matrix4().setRotateZ(quarterTurn / 2);
  around.setFromOBB(OBB3D::Transform(eighthOfATurn, makeCube()));
  EXPECT_THAT(around.maxs, Near(std::sqrt(2), std::sqrt(2), 1)) << "half the diagonal of the cube's front";
  EXPECT_THAT(around.mins, NearTo(-around.maxs, 1e-9));

  const Matrix4 moveThenFlatten = movedBy(3, 0, 0).appendScale(1, 0, 1);
  around.setFromOBB(OBB3D::Transform(moveThenFlatten, makeCube()));
  EXPECT_EQ(around, (AABB3D{{3 - 1, 0, -1}, {3 + 1, 0, 1}})) << "scaled to nothing along y";
}

TEST(BoundingVolumes, boundingSphereGrowsWithTheLargestScale) {
  const BoundingSphere3D sphere{/*radius=*/2, /*center=*/{1, 1, 0}};
  const Matrix4 scale = Matrix4().setIdentity().appendScale(1, 3, 2);

  const BoundingSphere3D scaled = BoundingSphere3D::Transform(scale, sphere);

  EXPECT_EQ(scaled.radius, 3 * 2);
  EXPECT_EQ(scaled.center, (Vector3{1, 3 * 1, 0}));
}

// A spline runs from 0 to 1, at constant speed. This one is a straight line with a length of 3.
TEST(BezierSpline3D, splinePassesThroughItsKnotsAtConstantSpeed) {
  BezierSpline3D spline;
  EXPECT_THROW(spline.evalPosition(0), runtime::AssertionError) << "it has no knots yet";

  const std::vector<Vector3> knots{{0, 0, 0}, {1, 0, 0}, {3, 0, 0}};
  spline.setWithKnots(knots);
  EXPECT_NEAR(spline.length(), 3, 1e-9);
  EXPECT_THAT(spline.evalPosition(1 / 3.), Near(1, 0, 0)) << "after a third of the length";
  EXPECT_THROW(spline.evalPosition(1.01), runtime::AssertionError) << "beyond the end";

  const std::vector<Vector3> singleKnot{{0, 0, 0}};
  EXPECT_THROW(spline.setWithKnots(singleKnot), runtime::AssertionError);
  EXPECT_EQ(spline.evalPosition(1), (Vector3{3, 0, 0})) << "the spline shouldn't have changed";
}

// The circle has a radius of 1. It begins at (1, 0), and a quarter of it ends at (0, 1).
TEST(BezierSpline3D, splineThroughTwelvePointsIsAlmostACircle) {
  std::vector<Vector3> knots;  // the last one is the first one again
  for (int i = 0; i <= 12; ++i) {
    const double angle = i * quarterTurn / 3;
    knots.push_back({std::cos(angle), std::sin(angle), 0});
  }
  const std::vector<Vector3> line{{0, 0, 0}, {3, 0, 0}};
  BezierSpline3D circle;
  circle.setWithKnots(line);  // is replaced by the circle

  circle.setWithKnots(knots);

  for (int i = 0; i <= 12; ++i) {
    EXPECT_THAT(circle.evalPosition(i / 12.), NearTo(knots[i], 0.02)) << "knot " << i;
  }
  const double quarterOfTheCircle = 0.25;
  EXPECT_THAT(circle.evalTangent(quarterOfTheCircle), Near(-1, 0, 0, /*tolerance=*/0.01));
  const Vector3 towardsTheCenter{0, -1, 0};
  const double cosine = DotProduct(circle.evalNormal(quarterOfTheCircle), towardsTheCenter);
  EXPECT_GT(cosine, 0.9) << "the normal is a second derivative, so it only roughly points to the center";
}

// The line is straight and has a length of 3. It is measured in steps of `dt`, a part of the line.
TEST(BezierFunction3D, lengthAndSpeedOfAStraightCurveAreExact) {
  BezierFunction3D line;
  const Vector3 constantSpeed{3, 0, 0};
  line.setFromEnds(/*start=*/{0, 0, 0}, constantSpeed, /*end=*/{3, 0, 0}, constantSpeed);

  EXPECT_NEAR(line.computePartialLength(/*start=*/0, /*end=*/1, /*dt=*/0.01), 3, 1e-9);
  EXPECT_NEAR(line.computePartialLength(/*start=*/0.5, /*end=*/0.75, /*dt=*/0.2), 0.25 * 3, 1e-9)
      << "a whole step of 0.2, and the remaining 0.05";

  EXPECT_THAT(line.getDerivative(0.3), Near(3, 0, 0));
  EXPECT_THAT(line.get2ndDerivative(0.3), Near(0, 0, 0)) << "the speed doesn't change";
}

}  // namespace
}  // namespace models
