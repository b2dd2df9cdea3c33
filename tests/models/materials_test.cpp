#include "models/materials.h"

#include "near.h"

namespace models {
namespace {

TEST(RenderContext, newRenderContextHasNoVertexAnimation) {
  const RenderContext context;

  EXPECT_FALSE(context.vertexAnimMode());
}

// The camera is at z = 5 and looks at the origin. The world matrix doubles, turns and moves a mesh.
TEST(RenderContext, renderContextDerivesItsMatricesFromViewAndWorld) {
  const Matrix4 view = Matrix4::MakeLookAtMatrix(/*eye=*/{0, 0, 5}, /*target=*/{}, /*world_up=*/{0, 1, 0});
  const Matrix4 projection = Matrix4::MakePerspectiveProjection(/*near_plane=*/1, /*far_plane=*/10,
                                                                /*fov_vert=*/1, /*fov_horiz=*/1);
  const Matrix4 turn = Matrix4().setRotateX(0.7);
  const Matrix4 world = Matrix4(turn).appendScale(2, 2, 2).setTranslation(3, 0, 0);
  RenderContext context;

  context.setViewProj(view, projection);
  context.setWorld(world);

  const Matrix4 worldThenViewThenProjection = Matrix4(world).multiply(view).multiply(projection);
  EXPECT_THAT(context.mworldviewproj, SameMatrix(worldThenViewThenProjection));
  const Matrix4& fromCameraToWorld = context.inv_mview;
  EXPECT_THAT(fromCameraToWorld.extractTranslation(), Near(0, 0, 5)) << "the camera's place in the world";
}

// The matrix `w4normal` transforms a mesh's normals into the world. They keep their length of 1.
TEST(RenderContext, renderContextOnlyTurnsNormals) {
  const Vector3 right{1, 0, 0};
  const Vector3 up{0, 1, 0};
  const Matrix4 turn = Matrix4().setRotateX(0.7);
  RenderContext context;

  const Matrix4 doubledTurnedAndMoved = Matrix4(turn).appendScale(2, 2, 2).setTranslation(3, 0, 0);
  context.setWorld(doubledTurnedAndMoved);
  const Vector3 turnedUp = Matrix4::TransformVector(turn, up);
  EXPECT_THAT(Matrix4::TransformVector(context.w4normal, up), NearTo(turnedUp, 1e-9));

  const Matrix4 stretchedAlongX = Matrix4().setIdentity().appendScale(2, 1, 1);
  context.setWorld(stretchedAlongX);
  EXPECT_THAT(Matrix4::TransformVector(context.w4normal, right), Near(1, 0, 0)) << "not stretched";
  EXPECT_THAT(Matrix4::TransformVector(context.w4normal, up), Near(0, 1, 0));
}

}  // namespace
}  // namespace models
