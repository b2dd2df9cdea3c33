// Points at the enemy that will probably act next.
#pragma once

#include <array>

#include "battle/effects/effect_base.h"

namespace battle {

class EnemyMarker : public EffectBase {
 public:
  using EffectBase::EffectBase;
  void Update(double seconds) override;

 protected:
  void CreatePictures() override;
  void Start() override;

 private:
  void Place(double distance);

  std::array<runtime::Image*, 2> arrows_{};  // at the upper left and right of the enemy
  bool isMovingAway_ = true;                 // from the enemy
};

EnemyMarker& AddMarker(Game& game);

}  // namespace battle
