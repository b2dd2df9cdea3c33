#include "models/nodes.h"

#include <cmath>

#include "runtime/log.h"

namespace models {

// All nodes

void Node3D::setDefault(const XForm3D& xform) {
  default_xform = xform;
  default_local_tm = xform.evalMatrix();
}

// The copied model sets the parent, when it has copied that one, too. `update` computes `tm`.
Node3D::Node3D(const Node3D& source)
    : name(source.name),
      name_hash(source.name_hash),
      defined_props(source.defined_props),
      default_xform(source.default_xform),
      default_local_tm(source.default_local_tm) {}

void Node3D::update(double curr_t) {
  if (is_fixated) return;  // the program has stopped the node where it is
  if (ctrl) {
    const bool is_interpolated = local_tm_interpolator_interval > 0 && ctrl->canBeLinearInterpolated();
    local_tm = is_interpolated ? interpolateSamples(curr_t) : sampleController(curr_t);
  }
  const Matrix4& local = ctrl ? local_tm : default_local_tm;
  tm = parent ? Matrix4::Multiply(local, parent->tm) : local;
}

// Returns the pose between two samples of the controller, which are replaced when they have passed. So a new
// controller moves the node from the next sample on, without a jump.
Matrix4 Node3D::interpolateSamples(double t) {
  const double interval = local_tm_interpolator_interval;
  const bool are_both_too_old = t > local_tm_sample2_time + interval;
  if (!local_tm_interval_ready || are_both_too_old) {
    local_tm_sample1_time = t;
    local_tm_sample1 = sampleController(t);
    local_tm_sample2_time = t + interval;
    local_tm_sample2 = sampleController(local_tm_sample2_time);
    local_tm_interval_ready = true;
  } else if (t > local_tm_sample2_time) {  // the second sample becomes the first one
    local_tm_sample1_time = local_tm_sample2_time;
    local_tm_sample1 = local_tm_sample2;
    local_tm_sample2_time += interval;
    local_tm_sample2 = sampleController(local_tm_sample2_time);
  }

  const double time_between_samples = local_tm_sample2_time - local_tm_sample1_time;
  const double factor = (t - local_tm_sample1_time) / time_between_samples;  // 0 at the first one
  return Matrix4::Lerp3x4(local_tm_sample1, local_tm_sample2, factor);
}

// Whether a scale is more than a rounding error. Only checks the diagonal, so a mere skew is ignored.
static inline bool isScaled(const Matrix4& scale) {
  for (int axis = 0; axis < 3; ++axis) {
    if (std::abs(scale.element(axis, axis) - 1) > 0.0001) return true;
  }
  return false;
}

// Returns the controller's pose at a time, relative to the parent.
Matrix4 Node3D::sampleController(double t) {
  // The controller writes to the parts of `pose` that the request points to. All others keep the default.
  XForm3D pose = default_xform;
  EvaluatedControllerData request;
  if (!lock_pos_anim) request.in_pos = &pose.pos;
  if (!lock_rot_anim) request.in_rot = &pose.rot;
  if (!lock_scale_anim) {
    request.in_scale = &pose.scale;
    request.in_scale_dsign = &pose.dsign;  // -1 if the node is mirrored, otherwise 1
  }
  const bool is_moved = ctrl->sample(t, request);
  if (!is_moved) return default_local_tm;
  if (request.out_override_tm) return *request.out_override_tm;  // one matrix replaces all parts

  if (!isScaled(pose.scale)) pose.scale.setIdentity();
  pose.dsign = pose.dsign < 0 ? -1 : 1;
  const Matrix4 local = pose.evalMatrix();
  const bool has_pivot = pivot_pos || pivot_rot;
  return has_pivot ? convertToPivotSpace(local) : local;
}

// Converts a pose into the space of the pivot, a position and rotation that the program has set.
Matrix4 Node3D::convertToPivotSpace(const Matrix4& local) const {
  const Quaternion3D rotation = pivot_rot.value_or(Quaternion3D());
  const Vector3 position = pivot_pos.value_or(Vector3());
  Matrix4 pivot = Quaternion3D::MakeMatrix(rotation);
  pivot.setTranslation(position.x, position.y, position.z);
  return Matrix4::Multiply(local, pivot.invert());
}

// Meshes

TriMesh3D::TriMesh3D(const TriMesh3D& source)
    : Node3D(source),  // copies what all nodes have, such as the name and the default pose
      vbuff(source.vbuff),
      chunks(source.chunks),
      shares_earlier_mesh(source.shares_earlier_mesh),
      custom_shader(source.custom_shader),
      custom_shader_params(source.custom_shader_params),
      bs_os(source.bs_os),      // the bounding sphere,
      obb_os(source.obb_os),    // the oriented bounding box,
      aabb_os(source.aabb_os),  // and the axis-aligned one, all in the mesh's own space
      clock_(source.clock_) {}

void TriMesh3D::setVertexAnim(const VertexAnimation3D* vanim) {
  if (!vanim) {
    applied_vanim.reset();
    applied_vanim_ctrl.reset();
    return;
  }

  // Each frame replaces all vertices and indices of the mesh. So it needs the same number of them, and the
  // mesh mustn't share those of an earlier one.
  std::size_t num_indices = 0;
  for (const auto& chunk : *chunks) {
    if (!chunk->sharesIndices()) num_indices += chunk->num_indices;
  }
  ASSERT(vanim->node_name == name);
  ASSERT(vanim->num_indices_per_frame == num_indices);
  ASSERT(!shares_earlier_mesh && vbuff);
  ASSERT(vanim->num_verts_per_frame == vbuff->elementsNumber());

  applied_vanim = *vanim;
  applied_vanim_ctrl.emplace(clock_, static_cast<int>(vanim->num_frames), vanim->duration);
}

const OBB3D& TriMesh3D::obb_ws() const {
  if (!obb_ws_storage) obb_ws_storage = OBB3D::Transform(tm, obb_os);
  return *obb_ws_storage;
}

const AABB3D& TriMesh3D::aabb_ws() const {
  if (!aabb_ws_storage) aabb_ws_storage.emplace().setFromOBB(obb_ws());
  return *aabb_ws_storage;
}

const gpu::VertexDeclaration& TriMesh3D::vertexDeclaration() const {
  const gpu::ManagedVertexBuffer& drawn = applied_vanim ? *applied_vanim->vbuff : *vbuff;
  return drawn.vertexDeclaration;
}

// Also moves the mesh's bounds, and chooses the frame of its vertex animation.
void TriMesh3D::update(double curr_t) {
  Node3D::update(curr_t);
  bs_ws = BoundingSphere3D::Transform(tm, bs_os);  // the bounding sphere
  obb_ws_storage.reset();                          // the bounding boxes are computed when they are needed
  aabb_ws_storage.reset();
  if (applied_vanim) {
    const core::SampleLocationInfo frames = applied_vanim_ctrl->findSampleLocation(curr_t);
    applied_vanim->update(frames);
  }
}

// Bones and curves

void Bone3D::update(double curr_t) {
  Node3D::update(curr_t);
  // Moves the skin's vertices from their default place into the bone's space, and then with the bone.
  skin_tm = Matrix4::Multiply(offset_tm, tm);
}

Vector3 SplineCurve3D::evalPosition(double t, Space space) const {
  const Vector3 own_position = curve_.evalPosition(t);
  if (space == own_space) return own_position;
  return Matrix4::TransformPoint(tm, own_position);
}

// Converts a direction from the curve's own space.
Vector3 SplineCurve3D::directionIn(Space space, Vector3 own_direction) const {
  if (space == own_space) return own_direction;
  return Matrix4::TransformVector(tm, own_direction).normalized();
}

Vector3 SplineCurve3D::evalTangent(double t, Space space) const {
  return directionIn(space, curve_.evalTangent(t));
}

Vector3 SplineCurve3D::evalNormal(double t, Space space) const {
  return directionIn(space, curve_.evalNormal(t));
}

}  // namespace models
