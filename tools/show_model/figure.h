// A model in the viewer, with its animations.
#pragma once

#include "models/model3d.h"

namespace viewer {

class Figure {
 public:
  Figure(const core::GameClock& clock, models::Model3DPtr model, const models::Matrix4& place);

  const models::Model3DPtr model;
  const models::Matrix4 place;
  models::AABB3D bounds() const;  // in the default pose

  // Replaces the current animation by one that repeats. `start` is a time of the clock, in seconds.
  void play(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  // Plays an animation once, on top of the current one.
  void playInAddition(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  void turnHead(double yaw, double pitch);  // if there is one; in degrees, relative to the animation
  void update();

 private:
  void bindHeadAndFollowers();
  void bind(models::Node3D& node, models::ExternalTransform type, models::ExternalSource source);

  const core::GameClock& clock_;
  models::Quaternion3D headRotation_;
  struct Follower {  // a mesh that moves along a spline again and again
    models::TriMesh3D& mesh;
    const models::SplineCurve3D& spline;
    models::Vector3 position = {};
  };
  std::vector<Follower> followers_;
};

}  // namespace viewer
