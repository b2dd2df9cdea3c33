#include "models/model3d.h"

#include <algorithm>
#include <array>

#include "runtime/log.h"

namespace models {

namespace {

// Gives the node a new controller, unless it already has one of this kind.
template <class Kind>
void provideController(Node3D& node, const core::GameClock& clock) {
  const bool has_one = dynamic_cast<Kind*>(node.ctrl.get()) != nullptr;
  if (!has_one) node.ctrl = std::make_unique<Kind>(clock);
}

// Returns the node's controller, which is created if it has none of this kind.
IMultichannelPlaybackController& provideController(Node3D& node, AnimationController kind,
                                                   const core::GameClock& clock) {
  switch (kind) {
    case AnimationController::AUTOCROSSFADE:
      provideController<BiChannelPRSAutocrossfadeController>(node, clock);
      break;
    case AnimationController::BICHANNEL:
      provideController<BiChannelPRSController>(node, clock);
      break;
    case AnimationController::PR:
      provideController<SingleChannelPRController>(node, clock);
      break;
  }
  return dynamic_cast<IMultichannelPlaybackController&>(*node.ctrl);
}

}  // namespace

// Node sets

void AnimatableNodeSet::push(Node3D& node) {
  ASSERT(!sealed);
  nodes.push_back(&node);
}

void AnimatableNodeSet::pushRigidModel(const Model3D& model) {
  nodes.reserve(nodes.size() + model.meshes.size() + model.dummies.size() + model.splines.size());
  for (const auto& mesh : model.meshes) push(*mesh);
  for (const auto& dummy : model.dummies) push(*dummy);
  for (const auto& spline : model.splines) push(*spline);
}

void AnimatableNodeSet::pushSkinnedModel(const SkinnedModel3D& model, SkinnedModelPart part) {
  if (part == all_nodes) {
    for (const auto& bone : model.bones) push(*bone);
    pushRigidModel(model);  // adds all other nodes
    return;
  }

  // The bones that move the skin and their parents, which come first in the list
  std::size_t num_bones = 0;
  for (const auto& chunk : *model.mesh->chunks) {
    for (const std::size_t bone_index : chunk->bonegroup) num_bones = std::max(num_bones, bone_index + 1);
  }
  for (std::size_t i = 0; i < num_bones; ++i) push(model.bones[i]);
}

// Removes the node's controller, and the vertex animation if the node is a mesh.
static void removeAnimations(Node3D& node) {
  if (!node.ctrl) return;  // `bindAnimation` hasn't animated it
  node.ctrl.reset();
  auto* mesh = dynamic_cast<TriMesh3D*>(&node);
  if (mesh) mesh->setVertexAnim(nullptr);
}

void AnimatableNodeSet::bindAnimation(const AnimationSet& anim, AnimationQuality quality,
                                      AnimationController controller_class, bool reset_unaffected,
                                      int channel_idx) {
  constexpr std::array seconds_between_samples{0., 1 / 12., 0.125, 0.25};  // by quality
  for (Node3D* node : nodes) {
    const AnimTrackPtr track = anim.getTrack(node->name_hash);
    const bool is_unaffected = track == nullptr;
    if (is_unaffected) {
      if (reset_unaffected) removeAnimations(*node);
      continue;
    }

    IMultichannelPlaybackController& controller = provideController(*node, controller_class, clock_);
    // Replaces the channel's animation. If the controller crossfades, the old one isn't reset, but fades out.
    controller.resetEvaluator(channel_idx);
    controller.setEvaluator(channel_idx, std::make_unique<AnimTrackEvaluator>(clock_, track));
    node->local_tm_interpolator_interval = seconds_between_samples.at(static_cast<std::size_t>(quality));
    if (track->vanim) {  // otherwise, a mesh keeps its earlier vertex animation
      auto* mesh = dynamic_cast<TriMesh3D*>(node);
      ASSERT(mesh);
      mesh->setVertexAnim(track->vanim.get());
    }
  }
}

// Starts the animations that `bindAnimation` has bound, by default now.
void AnimatableNodeSet::startPlayback(unsigned playback_type, std::optional<double> start_time,
                                      int channel_idx) {
  const double start = start_time.value_or(clock_.now());
  for (Node3D* node : nodes) {
    auto* controller = dynamic_cast<IMultichannelPlaybackController*>(node->ctrl.get());
    if (controller) controller->startChannelPlayback(channel_idx, start, playback_type);

    auto* mesh = dynamic_cast<TriMesh3D*>(node);
    const bool has_vertex_animation = mesh && mesh->applied_vanim_ctrl;
    if (has_vertex_animation) mesh->applied_vanim_ctrl->start(start, playback_type);
  }
}

// Models

void Model3D::update(double t) {
  for (const auto& mesh : meshes) mesh->update(t);
  for (const auto& dummy : dummies) dummy->update(t);
  for (const auto& spline : splines) spline->update(t);
}

void Model3D::initUsing(const Model3D& source, NodeMap& related_nodes) {
  instance_of = source.shared_from_this();
  materials = source.materials;
  meshes.initUsing(source.meshes, related_nodes);
  dummies.initUsing(source.dummies, related_nodes);
  splines.initUsing(source.splines, related_nodes);

  meshes.copyParents(source.meshes, related_nodes);
  dummies.copyParents(source.dummies, related_nodes);
  splines.copyParents(source.splines, related_nodes);
}

Model3DPtr RigidModel3D::instance() const {
  auto model = std::make_shared<RigidModel3D>(clock_);
  NodeMap copies_by_original;
  model->initUsing(*this, copies_by_original);
  model->fillNodeSets();
  return model;
}

Model3DPtr SkinnedModel3D::instance() const {
  auto model = std::make_shared<SkinnedModel3D>(clock_);
  model->mesh = std::make_unique<TriMesh3D>(*mesh);
  NodeMap copies_by_original;
  model->bones.initUsing(bones, copies_by_original);
  model->initUsing(*this, copies_by_original);  // after the bones, to which these nodes may be attached
  model->bones.copyParents(bones, copies_by_original);
  model->fillNodeSets();
  return model;
}

void RigidModel3D::fillNodeSets() { allNodes.pushRigidModel(*this); }

void SkinnedModel3D::fillNodeSets() {
  allNodes.pushSkinnedModel(*this, AnimatableNodeSet::all_nodes);
  skinnedBones.pushSkinnedModel(*this, AnimatableNodeSet::only_skin_bones);
  skinnedBones.seal();  // takes no more nodes, while the program may add some to `allNodes`
}

// Moves the bones before all other nodes, which may be attached to them.
void SkinnedModel3D::update(double t) {
  for (const auto& bone : bones) bone->update(t);
  Model3D::update(t);
}

void SkinnedModel3D::extractBoneTransforms(std::span<float> storage, std::size_t start_offset) const {
  constexpr std::size_t numbers_per_bone = 12;  // the fourth column is always (0, 0, 0, 1)
  ASSERT(start_offset <= storage.size());
  ASSERT(storage.size() - start_offset >= numbers_per_bone * bones.size());
  std::size_t offset = start_offset;
  for (const auto& bone : bones) {
    for (std::size_t i = 0; i < numbers_per_bone; ++i) {
      storage[offset + i] = static_cast<float>(bone->skin_tm.column_major[i]);
    }
    offset += numbers_per_bone;
  }
}

}  // namespace models
