// The named parts of a model. Each follows its parent, and is moved by its controller if it has one.
#pragma once

#include <any>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "gpu/buffer_blocks.h"
#include "models/bezier_spline3d.h"
#include "models/bounding_volumes.h"
#include "models/controllers.h"
#include "models/materials.h"
#include "models/vertex_animation.h"

namespace models {

// Its members are public, because loaders, animations and drawing code fill and read them. `update` computes
// `local_tm` and `tm` from all others.
class Node3D {
 public:
  Node3D() = default;
  virtual ~Node3D() = default;

  // From the file. A copy has the same, except that its parent is the copy of the parent, or null if the
  // parent belongs to another model.
  Node3D* parent = nullptr;
  std::string name;
  std::uint32_t name_hash = 0;                                        // animations find the node by this hash
  std::shared_ptr<std::map<std::string, std::string>> defined_props;  // properties from the file, or null
  XForm3D default_xform;
  Matrix4 default_local_tm = Matrix4().setIdentity();
  void setDefault(const XForm3D& xform);  // sets both forms of the default pose

  // The animation
  std::unique_ptr<INode3DController> ctrl;
  bool lock_pos_anim = false, lock_rot_anim = false, lock_scale_anim = false;  // these keep the default
  // If one of these is set, the controller's poses are converted into the space of this pivot.
  std::optional<Vector3> pivot_pos;
  std::optional<Quaternion3D> pivot_rot;
  // Seconds between two samples of the controller. Between them, poses are interpolated. If this is 0, the
  // controller is sampled in each update.
  double local_tm_interpolator_interval = 0;

  virtual void update(double curr_t);          // has to be called after the parent's update
  bool is_fixated = false;                     // `update` doesn't move the node
  Matrix4 local_tm = Matrix4().setIdentity();  // the controller's pose, relative to the parent
  Matrix4 tm = Matrix4().setIdentity();        // the pose relative to the model

  // Not used by the node itself
  bool is_hidden = false;  // for the drawing code
  std::any user_data;      // for the program

 protected:
  Node3D(const Node3D& source);  // for copies of a model, which have their own animation

 private:
  Matrix4 sampleController(double t);
  Matrix4 interpolateSamples(double t);
  Matrix4 convertToPivotSpace(const Matrix4& local) const;

  // The two samples between which poses are interpolated; not valid until the first ones were taken
  bool local_tm_interval_ready = false;
  double local_tm_sample1_time = 0, local_tm_sample2_time = 0;
  Matrix4 local_tm_sample1, local_tm_sample2;
};

// Limits of the shaders
inline constexpr std::size_t MAX_BONES_PER_CHUNK = 25, MAX_SKINNEDMODEL_BONES = 254;
// Number of floats: three rows of four for each bone
inline constexpr std::size_t FULL_BONE_GROUP_CAPACITY = 12 * MAX_SKINNEDMODEL_BONES;

// Triangles of one material
struct TrianglesChunk {
  std::uint32_t num_indices = 0, num_tris = 0;
  int mtl_idx = 0;                              // index in the list of the model's materials
  std::vector<std::uint32_t> bonegroup;         // indices of the model's bones, at most MAX_BONES_PER_CHUNK
  gpu::BufferBlockPtr ibuffer_block;            // null if the chunk is empty or has a `cache`
  std::shared_ptr<const TrianglesChunk> cache;  // the earlier chunk whose indices it uses, or null

  bool sharesIndices() const { return cache != nullptr; }
  const gpu::BufferBlock* indices() const { return (cache ? cache->ibuffer_block : ibuffer_block).get(); }
};
using TrianglesChunks = std::vector<std::shared_ptr<const TrianglesChunk>>;

class TriMesh3D final : public Node3D {
 public:
  explicit TriMesh3D(const core::GameClock& clock) : clock_(clock) {}
  TriMesh3D(const TriMesh3D& source);  // shares the buffers and triangles of the source

  std::shared_ptr<gpu::ManagedVertexBuffer> vbuff;  // may be shared by all meshes of a file
  std::shared_ptr<TrianglesChunks> chunks = std::make_shared<TrianglesChunks>();
  bool shares_earlier_mesh = false;  // uses the vertices and indices of an earlier mesh

  std::shared_ptr<IRenderEffectSelector> custom_shader;  // the rendering technique that the file names
  std::optional<ShaderParams> custom_shader_params;

  std::optional<VertexAnimation3D> applied_vanim;
  std::optional<core::FrameBasedPlayback> applied_vanim_ctrl;
  void setVertexAnim(const VertexAnimation3D* vanim);  // null removes the animation

  // Bounding volumes. Those with "os" are in the mesh's own space, those with "ws" in the model's.
  BoundingSphere3D bs_os, bs_ws;
  OBB3D obb_os;
  AABB3D aabb_os;
  const OBB3D& obb_ws() const;
  const AABB3D& aabb_ws() const;

  const gpu::VertexDeclaration& vertexDeclaration() const;  // format of the vertices to draw
  void update(double curr_t) override;

 private:
  const core::GameClock& clock_;
  mutable std::optional<OBB3D> obb_ws_storage;  // computed when needed, and reset by each update
  mutable std::optional<AABB3D> aabb_ws_storage;
};

class Bone3D final : public Node3D {
 public:
  Bone3D() = default;
  Bone3D(const Bone3D& source) : Node3D(source), offset_tm(source.offset_tm) {}

  Matrix4 offset_tm = Matrix4().setIdentity();  // from the skin's space into the bone's, in the default pose
  Matrix4 skin_tm = Matrix4().setIdentity();    // moves the skin's vertices; computed by `update`
  void update(double curr_t) override;
};

class Dummy3D final : public Node3D {};  // marks a place in a model

class SplineCurve3D final : public Node3D {
 public:
  void setWithKnots(std::span<const Vector3> knots) { curve_.setWithKnots(knots); }

  enum Space { own_space, world_space };  // the curve's own or the model's
  // `t` runs from 0 to 1.
  Vector3 evalPosition(double t, Space space) const;
  Vector3 evalTangent(double t, Space space) const;
  Vector3 evalNormal(double t, Space space) const;

 private:
  Vector3 directionIn(Space space, Vector3 own_direction) const;

  BezierSpline3D curve_;
};

}  // namespace models
