#include "battle/effects/effects.h"

#include "battle/entity.h"

namespace battle {

EffectUse::EffectUse(IRecycle& effect) : effect_(&effect), use_(effect.uses) {}
void EffectUse::end() {
  if (running()) effect_->Recycle();
}
bool EffectUse::running() const { return effect_ && effect_->uses == use_ && !effect_->isRecycled(); }

EffectUse EffectElementBall(const std::string&, CardObject&) { return {}; }
EffectUse EffectCornerBuff(Game&, Point, bool) { return {}; }
EffectUse EffectDebuff(Game&, Point) { return {}; }
EffectUse EffectGlobalBuffChange(Game&, runtime::Container&, Point) { return {}; }
EffectUse EffectCompareHit(Game&, Point) { return {}; }
EffectUse EffectDungeonSpellAtttack(Game&, SpellAttack attack) {
  attack.callback();
  return {};
}
EffectUse EffectFrozen(CardObjectUnit&, Done done) {
  done();
  return {};
}
EffectUse EffectGhost(CardObjectUnit&) { return {}; }
EffectUse EffectAntimagicFlash(Game&, Point) { return {}; }
void DecreaseCount(const EffectUse&) {}
EffectUse EffectMinotaurConterstrike(CardObject&, CardObject&) { return {}; }
EffectUse EffectTitanSelection(CardObjectUnit&) { return {}; }
void SetVisibility(const EffectUse&, bool) {}
EffectUse EffectGoldCoin(Game&, Point, int, int) { return {}; }
EffectUse EffectDiamond(Game&, Point, int) { return {}; }
EffectUse EffectCatalizator(Game&, Point, int) { return {}; }
EffectUse EffectScroll(Game&, Point, int) { return {}; }
EffectUse EffectFireworks(Game&, double) { return {}; }

}  // namespace battle
