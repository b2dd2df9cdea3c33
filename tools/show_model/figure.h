// A model that somebody looks at, with what moves it.
#pragma once

#include "models/model3d.h"

namespace viewer {

class Figure {
 public:
  Figure(const core::GameClock& clock, models::Model3DPtr model, const models::Matrix4& place);

  const models::Model3DPtr model;
  const models::Matrix4 place;
  models::AABB3D bounds() const;  // in the default pose

  // Both last until the next one. The first takes over from what is played, the second comes in addition.
  void play(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  void add(const models::AnimationSet& animation, models::AnimationQuality quality, double start);
  void look(double yaw, double pitch);  // turns its head, if it has one, from where it looks by itself
  void update();

 private:
  void bindGazeAndFollowers();

  const core::GameClock& clock_;
  models::Quaternion3D gaze_;
  struct Follower {  // a mesh that goes along a spline, over and over
    models::TriMesh3D& mesh;
    const models::SplineCurve3D& way;
    models::Vector3 position = {};
  };
  std::vector<Follower> followers_;
};

}  // namespace viewer
