#include "battle/effect_handle.h"

#include "battle/board/entity.h"

namespace battle {

EffectHandle::EffectHandle(IRecycle& effect) : effect_(&effect), use_(effect.uses) {}

bool EffectHandle::running() const {
  if (!effect_) return false;
  const bool isReused = effect_->uses != use_;
  return !isReused && !effect_->isRecycled();
}

void EffectHandle::end() {
  if (running()) effect_->Recycle();
}

}  // namespace battle
