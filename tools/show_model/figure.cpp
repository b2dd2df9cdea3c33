#include "figure.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "core/numbers.h"

namespace viewer {

using namespace models;

static constexpr double splineDuration = 2.4;  // seconds for which a follower moves along its spline

// Creates a figure that stands at `place`.
Figure::Figure(const core::GameClock& clock, Model3DPtr shown, const Matrix4& place)
    : model(std::move(shown)), place(place), clock_(clock) {
  // The property "follows" names the spline along which a mesh moves.
  for (const auto& mesh : model->meshes) {
    const bool isFollower = mesh->defined_props && mesh->defined_props->contains("follows");
    if (!isFollower) continue;
    const std::string& splineName = mesh->defined_props->at("follows");
    const SplineCurve3D* spline = model->spline(splineName);
    if (spline) followers_.push_back({*mesh, *spline});
  }
  bindHeadAndFollowers();
}

// Enlarges the box so that it contains the point.
static void include(AABB3D& box, Vector3 point) {
  box.mins = {std::min(box.mins.x, point.x), std::min(box.mins.y, point.y), std::min(box.mins.z, point.z)};
  box.maxs = {std::max(box.maxs.x, point.x), std::max(box.maxs.y, point.y), std::max(box.maxs.z, point.z)};
}

// Enlarges the box so that it contains all vertices. Despite its name, `lock` locks nothing.
static void includeVertices(AABB3D& box, gpu::ManagedVertexBuffer& buffer) {
  const std::size_t vertexSize = buffer.elementSizeInBytes();
  const std::size_t size = buffer.elementsNumber() * vertexSize;
  const std::span<const std::byte> bytes = buffer.lock(/*offset_bytes=*/0, size);
  for (std::size_t offset = 0; offset < bytes.size(); offset += vertexSize) {
    std::array<float, 3> position;  // each vertex begins with it
    std::memcpy(position.data(), &bytes[offset], sizeof position);
    include(box, {position[0], position[1], position[2]});
  }
}

AABB3D Figure::bounds() const {
  // Begins with an empty box, which any point enlarges.
  constexpr double infinity = std::numeric_limits<double>::infinity();
  AABB3D box;
  box.mins = {infinity, infinity, infinity};
  box.maxs = {-infinity, -infinity, -infinity};
  for (const auto& mesh : model->meshes) {
    const AABB3D& meshBox = mesh->aabb_ws();  // in the model's space
    include(box, meshBox.mins);
    include(box, meshBox.maxs);
  }
  // Files contain no bounds of a skin, so its vertices are read.
  const auto* skinned = dynamic_cast<const SkinnedModel3D*>(model.get());
  if (skinned) includeVertices(box, *skinned->mesh->vbuff);
  return box;
}

void Figure::play(const AnimationSet& animation, AnimationQuality quality, double start) {
  model->allNodes.bindAnimation(animation, quality, AnimationController::AUTOCROSSFADE);
  model->allNodes.startPlayback(core::Playback::CYCLIC, start);
  bindHeadAndFollowers();
}

void Figure::playInAddition(const AnimationSet& animation, AnimationQuality quality, double start) {
  constexpr int additiveChannel = 2;  // the controllers add its poses to those of the others
  model->allNodes.bindAnimation(animation, quality, AnimationController::AUTOCROSSFADE,
                                /*reset_unaffected=*/false, additiveChannel);
  model->allNodes.startPlayback(core::Playback::NORMAL, start, additiveChannel);
}

// Lets `headRotation_` turn the head in addition to its animation, and `position` place each follower. Called
// after each new animation, which removes the controllers of all nodes that it doesn't move.
void Figure::bindHeadAndFollowers() {
  const auto* skinned = dynamic_cast<const SkinnedModel3D*>(model.get());
  Bone3D* head = skinned ? skinned->bone("head") : nullptr;
  if (head) bind(*head, ExternalTransform::ROTATION_OFFSET, &headRotation_);
  for (Follower& follower : followers_) bind(follower.mesh, ExternalTransform::POSITION, &follower.position);
}

// Lets a value change the pose of a node: `headRotation_`, for example, turns the bone "head". `source`
// points to the value, which is read again for each frame.
void Figure::bind(Node3D& node, ExternalTransform type, ExternalSource source) {
  // Nodes that no animation moves have no controller. This kind can play animations, but here it has none,
  // and only applies the value.
  if (!node.ctrl) node.ctrl = std::make_unique<BiChannelPRSAutocrossfadeController>(clock_);
  node.ctrl->bindExternalTransform(type, source);
}

// Returns the angle between -180 and 180 degrees, but not beyond the limit on each side.
static double limitedAngle(double angle, double limit) {
  const double withoutFullTurns = std::remainder(angle, 360);
  return std::clamp(withoutFullTurns, -limit, limit);
}

void Figure::turnHead(double yaw, double pitch) {
  const double aboutY = core::radians(limitedAngle(yaw, 60));
  const double aboutX = core::radians(limitedAngle(pitch, 25));
  constexpr double aboutZ = 0;
  headRotation_.setFromEuler(aboutY, aboutZ, aboutX);
}

// Moves the figure to its pose at the clock's time.
void Figure::update() {
  const double rounds = clock_.now() / splineDuration;
  const double placeOnSpline = rounds - std::floor(rounds);  // 0 to 1
  for (Follower& follower : followers_) {
    follower.position = follower.spline.evalPosition(placeOnSpline, SplineCurve3D::own_space);
  }
  model->update(clock_.now());
}

}  // namespace viewer
