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

  // `play` replaces the current animation by one that repeats. `add` plays an animation once, on top of the
  // current one.
  void play(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  void add(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  void look(double yaw, double pitch);  // turns the head, if there is one, relative to the animation
  void update();

 private:
  void bindGazeAndFollowers();

  const core::GameClock& clock_;
  models::Quaternion3D gaze_;
  struct Follower {  // a mesh that moves along a spline again and again
    models::TriMesh3D& mesh;
    const models::SplineCurve3D& way;
    models::Vector3 position = {};
  };
  std::vector<Follower> followers_;
};

}  // namespace viewer
