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

EffectUse EffectCardDestroy(Game&, const std::string&, Point, Done done) {
  done();
  return {};
}
EffectUse EffectParamsChange(CardObject&, bool, Done done) {
  done();
  return {};
}
EffectUse EffectParamsVampiric(CardObject&, CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectTitanBeam(CardObject&, CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectRocket(CardObject&, CardObjectUnit&, Done done) {
  done();
  return {};
}
EffectUse EffectAssistChain(CardObjectUnit&, CardObjectUnit&, Done done) {
  done();
  return {};
}
EffectUse EffectWeaponEquip(Game&, Point, bool, Done done) {
  done();
  return {};
}
EffectUse EffectSpellSetup(CardObject&, Point, Done done) {
  done();
  return {};
}
EffectUse EffectSpecialActivated(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectCloning(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectCloning(CardObject&, runtime::Rgb, Done done) {
  done();
  return {};
}
EffectUse EffectSkillT1(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectCardRitual(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectOgreRage(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EffectCardReturn(CardObject&, Done done) {
  done();
  return {};
}
EffectUse EmitParticles(Game&, const std::string&, runtime::Container&, Point) { return {}; }

}  // namespace battle
