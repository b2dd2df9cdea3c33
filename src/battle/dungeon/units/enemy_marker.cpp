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
  return *game.CreateObject<EnemyMarker>(
      "EffectDungeonEnemyMarker", [&](EnemyMarker& marker) { marker.layer = game.scene.CONTAINER_EFFECTS; });
}

void EnemyMarker::CreatePictures() {
  for (runtime::Image*& arrow : arrows_) {
    arrow = &AddImage("conter_effect");
    arrow->setScale(1.5);
  }
  arrows_[0]->rotation = 45 * FMath::RAD;
  arrows_[1]->rotation = 135 * FMath::RAD;
}

void EnemyMarker::Start() { Place(nearest); }

void EnemyMarker::Update(double seconds) {
  const double change = (isMovingAway_ ? markerSpeed : -markerSpeed) * seconds;
  const double distance = arrows_[1]->x + change;
  Place(std::clamp(distance, nearest, farthest));
}

void EnemyMarker::Place(double distance) {
  arrows_[0]->setPosition({-distance, -distance});
  arrows_[1]->setPosition({distance, -distance});
  if (distance <= nearest) isMovingAway_ = true;
  if (distance >= farthest) isMovingAway_ = false;
}

}  // namespace battle
