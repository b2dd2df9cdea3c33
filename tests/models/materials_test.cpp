#include "models/materials.h"

#include "near.h"

namespace models {
namespace {

// The camera is at z = 5. The world matrix doubles, turns and moves a mesh. `inv_mview` transforms from the
// camera's space into the world, and `w4normal` transforms a mesh's normals into the world.
TEST(RenderContext, renderContextDerivesItsMatricesFromViewAndWorld) {
  RenderContext context;
  const Matrix4 view = Matrix4::MakeLookAtMatrix({0, 0, 5}, {}, {0, 1, 0}),
                projection = Matrix4::MakePerspectiveProjection(1, 10, 1, 1);
  context.setViewProj(view, projection);
  const Matrix4 turn = Matrix4().setRotateX(0.7),
                world = Matrix4(turn).appendScale(2, 2, 2).setTranslation(3, 0, 0);
  context.setWorld(world);
  EXPECT_THAT(context.mworldviewproj, SameMatrix(Matrix4(world).multiply(view).multiply(projection)))
      << "the matrices apply from left to right";
  EXPECT_THAT(context.inv_mview.extractTranslation(), Near(0, 0, 5)) << "the camera's place in the world";
  EXPECT_THAT(Matrix4::TransformVector(context.w4normal, {0, 1, 0}),
              NearTo(Matrix4::TransformVector(turn, {0, 1, 0}), 1e-9))
      << "normals should only be turned";

  const Matrix4 stretchedAlongX = Matrix4().setIdentity().appendScale(2, 1, 1);
  context.setWorld(stretchedAlongX);
  EXPECT_THAT(Matrix4::TransformVector(context.w4normal, {0, 1, 0}), Near(0, 1, 0))
      << "a normal along y should keep its length";
  EXPECT_FALSE(context.vertexAnimMode()) << "no mesh has been set, so none has a vertex animation";
}

}  // namespace
}  // namespace models
