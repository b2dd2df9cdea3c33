#include "models/materials.h"

#include "models/nodes.h"

namespace models {

bool RenderContext::vertexAnimMode() const { return mesh && mesh->applied_vanim; }

void RenderContext::setViewProj(const Matrix4& view, const Matrix4& proj) {
  mview = view;
  mproj = proj;
  inv_mview = Matrix4(view).invert();
  mviewproj = Matrix4::Multiply(view, proj);
}

// Sets the matrix that puts the next mesh into the world, and the other matrices that depend on it.
void RenderContext::setWorld(const Matrix4& mat) {
  mworld = mat;
  inv_mworld = Matrix4(mat).invert();
  // Normals are only turned. If a mesh is stretched along one axis, normals that are slanted to this axis are
  // no longer exactly perpendicular to the surface.
  const Matrix4 transposed = Matrix4(inv_mworld).transpose3x3();
  w4normal = Matrix4::RemoveScaling(transposed);
  Matrix4::OrthogonalizeInplace(w4normal);
  mworldviewproj = Matrix4::Multiply(mat, mviewproj);
}

}  // namespace models
