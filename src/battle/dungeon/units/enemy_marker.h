// Points down at the enemy whom the hero has to expect next.
#pragma once

#include "battle/effects/effect_base.h"

namespace battle {

class EnemyMarker : public EffectBase {
 public:
  using EffectBase::EffectBase;
  void Update(double seconds) override;

 protected:
  void Build() override;
  void Start() override;

 private:
  runtime::Image* arrow_ = nullptr;
  bool rises_ = true;
};

EnemyMarker& AddMarker(Game& game);

}  // namespace battle
