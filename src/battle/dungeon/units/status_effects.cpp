#include "battle/dungeon/units/status_effects.h"

#include <algorithm>
#include <array>
#include <utility>

#include "battle/dungeon/mode_dungeon.h"

namespace battle {

namespace {

// Bleeding, poisoning and burning take health in three steps, which follow a harmless first step.
constexpr int harmfulSteps = 3;

struct StatusRule {
  int life;  // number of steps
  bool disablesOwner;
  EffectHandle (*showEffect)(UnitFigure& owner);  // may be null
};
constexpr std::array statusRules{
    StatusRule{1 + harmfulSteps, false, EffectDungeonBleeding},   // bleeding
    StatusRule{1 + harmfulSteps, false, EffectDungeonPoisoning},  // poisoning
    StatusRule{1 + harmfulSteps, false, EffectDungeonBurning},    // burning
    StatusRule{4, true, EffectDungeonFreeze},                     // freeze
    StatusRule{4, true, EffectDungeonStun},                       // stun
    StatusRule{2, true, EffectDungeonRootsStun},                  // roots
    StatusRule{2, false, EffectDungeonDebuffFear},                // fear
    StatusRule{StatusEffects::endless, false, nullptr},           // aura
};
static_assert(statusRules.size() == static_cast<int>(Status::aura) + 1);
const StatusRule& ruleOf(Status kind) { return statusRules[static_cast<std::size_t>(kind)]; }

// Makes the ice more transparent with each step of the freeze.
void UpdateIceAlpha(const StatusEffect& freeze) {
  if (IRecycle* ice = freeze.shownEffect.get()) ice->alpha = 0.2 * (freeze.life + 1);
}

void TakeStep(StatusEffect& effect) {
  if (effect.onStep) effect.onStep();
  // Effects that take health begin with a harmless step, in which `life` is greater than harmfulSteps.
  const bool takesHealth = effect.damage > 0 && effect.life <= harmfulSteps;
  if (takesHealth) {
    effect.owner.ShowHitText(effect.damage);
    effect.owner.DecreaseHP(effect.damage);
  }
  --effect.life;
  if (effect.kind == Status::freeze) {
    UpdateIceAlpha(effect);
    EffectCardDestroy(effect.owner.game, Element::WATER, effect.owner.position());  // a burst of ice
  }
}

}  // namespace

StatusEffect* StatusEffects::find(Status kind, const CardObjectUnitDungeon& owner) {
  const auto effect = std::ranges::find_if(effects_, [&](const StatusEffect& effect) {
    return effect.kind == kind && &effect.owner == &owner && !effect.isOver;
  });
  return effect == effects_.end() ? nullptr : &*effect;
}

bool StatusEffects::isDisabled(const CardObjectUnitDungeon& unit) const {
  return std::ranges::any_of(effects_, [&](const StatusEffect& effect) {
    return ruleOf(effect.kind).disablesOwner && &effect.owner == &unit && !effect.isOver;
  });
}

StatusEffect& StatusEffects::Begin(Status kind, CardObjectUnitDungeon& owner, int life) {
  const StatusRule& rule = ruleOf(kind);
  StatusEffect& effect = effects_.emplace_back(kind, owner, life > 0 ? life : rule.life);
  if (rule.showEffect) effect.shownEffect = rule.showEffect(owner);
  if (kind == Status::freeze) UpdateIceAlpha(effect);
  return effect;
}

void StatusEffects::Harm(Status kind, CardObjectUnitDungeon& owner, double damage) {
  StatusEffect* effect = find(kind, owner);
  if (!effect) {
    effect = &Begin(kind, owner);
  } else if (effect->life < harmfulSteps) {
    ++effect->life;  // prolongs it by a step, up to this number
  }
  effect->damage = static_cast<int>(effect->damage + damage);
}

void StatusEffects::Frighten(CardObjectUnitDungeon& hero) {
  auto& charges = hero.room.mode.skills.skillsCharges;
  const auto formerCharges = charges;
  charges.fill(0);
  Begin(Status::fear, hero).onEnd = [&charges, formerCharges] { charges = formerCharges; };
}

void StatusEffects::End(StatusEffect& effect) {
  if (effect.isOver) return;
  effect.isOver = true;
  effect.shownEffect.end();
  if (effect.onEnd) effect.onEnd();
}

void StatusEffects::Clear() {
  for (StatusEffect& effect : effects_) End(effect);
  if (!isStepping_) effects_.clear();  // otherwise Step is iterating over them, and removes them later
}

void StatusEffects::Step() {
  isStepping_ = true;
  for (StatusEffect& effect : effects_) {  // a std::list, to which steps may add further effects
    if (effect.isOver) continue;           // ended early, such as the aura of a disarmed skill
    if (effect.owner.isAlive()) TakeStep(effect);
    if (effect.life <= 0 || !effect.owner.isAlive()) End(effect);
  }
  isStepping_ = false;
  std::erase_if(effects_, [](const StatusEffect& effect) { return effect.isOver; });
}

}  // namespace battle
