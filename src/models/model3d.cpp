#include "models/model3d.h"

#include <algorithm>
#include <array>

#include "runtime/log.h"

namespace models {

namespace {

template <class Kind>
void provide(std::unique_ptr<INode3DController>& ctrl, const core::GameClock& clock) {
  if (!dynamic_cast<Kind*>(ctrl.get())) ctrl = std::make_unique<Kind>(clock);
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
    pushRigidModel(model);
    return;
  }
  std::size_t count = 0;
  for (const auto& chunk : *model.mesh->chunks) {
    for (const std::size_t bone : chunk->bonegroup) count = std::max(count, bone + 1);
  }
  for (std::size_t i = 0; i < count; ++i) push(model.bones[i]);
}

void AnimatableNodeSet::bindAnimation(const AnimationSet& anim, AnimationQuality quality,
                                      AnimationController controller_class, bool reset_unaffected,
                                      int channel_idx) {
  constexpr std::array intervals{0., 1 / 12., 0.125, 0.25};
  for (Node3D* node : nodes) {
    const AnimTrackPtr track = anim.getTrack(node->name_hash);
    auto* mesh = dynamic_cast<TriMesh3D*>(node);
    if (!track) {
      if (!reset_unaffected || !node->ctrl) continue;
      node->ctrl.reset();
      if (mesh) mesh->setVertexAnim(nullptr);
      continue;
    }
    switch (controller_class) {
      case AnimationController::AUTOCROSSFADE:
        provide<BiChannelPRSAutocrossfadeController>(node->ctrl, clock_);
        break;
      case AnimationController::BICHANNEL:
        provide<BiChannelPRSController>(node->ctrl, clock_);
        break;
      case AnimationController::PR:
        provide<SingleChannelPRController>(node->ctrl, clock_);
    }
    auto& controller = dynamic_cast<IMultichannelPlaybackController&>(*node->ctrl);
    controller.resetEvaluator(channel_idx);
    controller.setEvaluator(channel_idx, std::make_unique<AnimTrackEvaluator>(clock_, track));
    node->local_tm_interpolator_interval = intervals.at(static_cast<std::size_t>(quality));
    if (!track->vanim) continue;
    ASSERT(mesh);
    mesh->setVertexAnim(track->vanim.get());
  }
}

void AnimatableNodeSet::startPlayback(unsigned playback_type, std::optional<double> start_time,
                                      int channel_idx) {
  const double start = start_time.value_or(clock_.now());
  for (Node3D* node : nodes) {
    if (auto* controller = dynamic_cast<IMultichannelPlaybackController*>(node->ctrl.get())) {
      controller->startChannelPlayback(channel_idx, start, playback_type);
    }
    auto* mesh = dynamic_cast<TriMesh3D*>(node);
    if (mesh && mesh->applied_vanim_ctrl) mesh->applied_vanim_ctrl->start(start, playback_type);
  }
}

// Models

void Model3D::update(double t) {
  for (const auto& mesh : meshes) mesh->update(t);
  for (const auto& dummy : dummies) dummy->update(t);
  for (const auto& spline : splines) spline->update(t);
}

// Copies the nodes in an order in which each parent comes before its children, since the copies refer to the
// copied parents.
void Model3D::initUsing(const Model3D& source, NodeMap& related_nodes) {
  materials = source.materials;
  copyNodes(meshes, source.meshes, related_nodes, clock_);
  copyNodes(dummies, source.dummies, related_nodes);
  copyNodes(splines, source.splines, related_nodes);
}

Model3DPtr RigidModel3D::instance() const {
  auto model = std::make_shared<RigidModel3D>(clock_);
  NodeMap related_nodes;
  model->initUsing(*this, related_nodes);
  model->allNodes.pushRigidModel(*model);
  return model;
}

Model3DPtr SkinnedModel3D::instance() const {
  auto model = std::make_shared<SkinnedModel3D>(clock_);
  NodeMap related_nodes;
  model->mesh = std::make_unique<TriMesh3D>(clock_, *mesh);
  copyNodes(model->bones, bones, related_nodes);
  model->initUsing(*this, related_nodes);
  model->allNodes.pushSkinnedModel(*model, AnimatableNodeSet::all_nodes);
  model->skinnedBones.pushSkinnedModel(*model, AnimatableNodeSet::only_skin_bones);
  model->skinnedBones.seal();
  return model;
}

void SkinnedModel3D::update(double t) {
  for (const auto& bone : bones) bone->update(t);
  Model3D::update(t);
}

void SkinnedModel3D::extractBoneTransforms(std::span<float> storage, std::size_t start_offset) const {
  ASSERT(start_offset <= storage.size() && storage.size() - start_offset >= 12 * bones.size());
  auto place = storage.begin() + static_cast<std::ptrdiff_t>(start_offset);
  for (const auto& bone : bones) {
    place = std::transform(bone->skin_tm.column_major.begin(), bone->skin_tm.column_major.begin() + 12, place,
                           [](double value) { return static_cast<float>(value); });
  }
}

}  // namespace models
