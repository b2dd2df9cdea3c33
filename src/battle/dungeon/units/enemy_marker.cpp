#include "battle/dungeon/units/enemy_marker.h"

#include <algorithm>

namespace battle {

namespace {

constexpr double rest = -230, swing = 20, speed = 50;  // pixels; a second

}  // namespace

EnemyMarker& AddMarker(Game& game) {
  return *game.CreateObject<EnemyMarker>(
      "EffectDungeonEnemyMarker", [&](EnemyMarker& marker) { marker.layer = game.scene.CONTAINER_EFFECTS; });
}

void EnemyMarker::Build() {
  arrow_ = &AddImage("conter_effect");
  arrow_->rotation = 90 * FMath::RAD;
  arrow_->setScale(1.5);
}

void EnemyMarker::Start() {
  arrow_->y = rest;
  rises_ = true;
}

void EnemyMarker::Update(double seconds) {
  arrow_->y = std::clamp(arrow_->y + (rises_ ? -speed : speed) * seconds, rest - swing, rest);
  if (arrow_->y == rest || arrow_->y == rest - swing) rises_ = arrow_->y == rest;
}

}  // namespace battle
