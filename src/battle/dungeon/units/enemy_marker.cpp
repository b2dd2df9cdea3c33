#include "battle/dungeon/units/enemy_marker.h"

#include <algorithm>

namespace battle {

namespace {

// The arrows point at the enemy from its upper corners, where they cover no health bar. They move between
// these two distances from its centre, which are in pixels and apply to both axes.
constexpr double nearest = 150, farthest = 164;
constexpr double markerSpeed = 35;  // pixels per second

}  // namespace

EnemyMarker& AddMarker(Game& game) {
  const auto prepare = [&game](EnemyMarker& marker) { marker.layer = game.scene.CONTAINER_EFFECTS; };
  return *game.CreateObject<EnemyMarker>("EffectDungeonEnemyMarker", prepare);
}

// Called once for each marker, which is reused in later rooms.
void EnemyMarker::CreatePictures() {
  for (runtime::Image*& arrow : arrows_) {
    arrow = &AddImage("conter_effect");
    arrow->setScale(1.5);
  }
  arrows_[0]->rotation = 45 * FMath::RAD;
  arrows_[1]->rotation = 135 * FMath::RAD;
}

// Called each time when the marker is added to a room.
void EnemyMarker::Start() { Place(nearest); }

// Called in each frame. Moves the arrows to and fro.
void EnemyMarker::Update(double seconds) {
  const double speed = isMovingAway_ ? markerSpeed : -markerSpeed;
  const double oldDistance = arrows_[1]->x;
  const double newDistance = oldDistance + speed * seconds;
  Place(std::clamp(newDistance, nearest, farthest));
}

// Places the arrows at the enemy's upper left and right. At the nearest or farthest place, they turn back.
void EnemyMarker::Place(double distance) {
  arrows_[0]->setPosition({-distance, -distance});
  arrows_[1]->setPosition({distance, -distance});
  if (distance <= nearest) isMovingAway_ = true;
  if (distance >= farthest) isMovingAway_ = false;
}

}  // namespace battle
