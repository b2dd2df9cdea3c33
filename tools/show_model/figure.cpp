#include "figure.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "core/numbers.h"

namespace viewer {

using namespace models;

static constexpr double wayDuration = 2.4;

Figure::Figure(const core::GameClock& clock, Model3DPtr shown, const Matrix4& place)
    : model(std::move(shown)), place(place), clock_(clock) {
  for (const auto& mesh : model->meshes) {
    if (!mesh->defined_props || !mesh->defined_props->contains("follows")) continue;
    if (const SplineCurve3D* way = model->spline(mesh->defined_props->at("follows")))
      followers_.push_back({*mesh, *way});
  }
  bindGazeAndFollowers();
}

AABB3D Figure::bounds() const {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  AABB3D all{{infinity, infinity, infinity}, {-infinity, -infinity, -infinity}};
  const auto include = [&all](Vector3 p) {
    all.mins = {std::min(all.mins.x, p.x), std::min(all.mins.y, p.y), std::min(all.mins.z, p.z)};
    all.maxs = {std::max(all.maxs.x, p.x), std::max(all.maxs.y, p.y), std::max(all.maxs.z, p.z)};
  };
  for (const auto& mesh : model->meshes) include(mesh->aabb_ws().mins), include(mesh->aabb_ws().maxs);
  const auto* skinned = dynamic_cast<const SkinnedModel3D*>(model.get());
  if (!skinned) return all;
  // A skinned mesh has no bounds of its own, so its vertices are read. Each begins with its position.
  gpu::ManagedVertexBuffer& skin = *skinned->mesh->vbuff;
  const std::span<std::byte> vertices = skin.lock(0, skin.elementsNumber() * skin.elementSizeInBytes());
  for (std::size_t at = 0; at < vertices.size(); at += skin.elementSizeInBytes()) {
    std::array<float, 3> place;
    std::memcpy(place.data(), &vertices[at], sizeof place);
    include({place[0], place[1], place[2]});
  }
  return all;
}

void Figure::play(const AnimationSet& animation, AnimationQuality quality, double start) {
  model->allNodes.bindAnimation(animation, quality, AnimationController::AUTOCROSSFADE);
  model->allNodes.startPlayback(core::Playback::CYCLIC, start);
  bindGazeAndFollowers();
}

void Figure::add(const AnimationSet& animation, AnimationQuality quality, double start) {
  constexpr int additive = 2;
  model->allNodes.bindAnimation(animation, quality, AnimationController::AUTOCROSSFADE, false, additive);
  model->allNodes.startPlayback(core::Playback::NORMAL, start, additive);
}

// Called after each new animation, which removes the controllers of all nodes that it doesn't move.
void Figure::bindGazeAndFollowers() {
  const auto bind = [this](Node3D& node, ExternalTransform type, ExternalSource source) {
    if (!node.ctrl) node.ctrl = std::make_unique<BiChannelPRSAutocrossfadeController>(clock_);
    node.ctrl->bindExternalTransform(type, source);
  };
  const auto* skinned = dynamic_cast<const SkinnedModel3D*>(model.get());
  Bone3D* head = skinned ? skinned->bone("head") : nullptr;
  if (head) bind(*head, ExternalTransform::ROTATION_OFFSET, &gaze_);
  for (Follower& follower : followers_) bind(follower.mesh, ExternalTransform::POSITION, &follower.position);
}

void Figure::look(double yaw, double pitch) {
  const auto limited = [](double angle, double most) {
    return std::clamp(std::remainder(angle, 360), -most, most);
  };
  gaze_.setFromEuler(core::radians(limited(yaw, 60)), 0, core::radians(limited(pitch, 25)));
}

void Figure::update() {
  const double round = clock_.now() / wayDuration;
  for (Follower& follower : followers_)
    follower.position =
        follower.way.evalPosition(round - std::floor(round), models::SplineCurve3D::own_space);
  model->update(clock_.now());
}

}  // namespace viewer
