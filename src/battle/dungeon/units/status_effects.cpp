#include "battle/dungeon/units/status_effects.h"

#include <array>
#include <iterator>

#include "battle/dungeon/mode_dungeon.h"

namespace battle {

namespace {

// Bleeding, poisoning and burning take health in three steps, which follow a harmless first step.
constexpr int harmfulSteps = 3;

struct StatusRule {
  int life;  // number of steps
  bool disablesOwner = false;
  EffectHandle (*showEffect)(UnitFigure& owner) = nullptr;
};
constexpr StatusRule statusRules[] = {
    /*bleeding*/ {.life = 1 + harmfulSteps, .showEffect = EffectDungeonBleeding},
    /*poisoning*/ {.life = 1 + harmfulSteps, .showEffect = EffectDungeonPoisoning},
    /*burning*/ {.life = 1 + harmfulSteps, .showEffect = EffectDungeonBurning},
    /*freeze*/ {.life = 4, .disablesOwner = true, .showEffect = EffectDungeonFreeze},
    /*stun*/ {.life = 4, .disablesOwner = true, .showEffect = EffectDungeonStun},
    /*roots*/ {.life = 2, .disablesOwner = true, .showEffect = EffectDungeonRootsStun},
    /*fear*/ {.life = 2, .showEffect = EffectDungeonDebuffFear},
    /*aura*/ {.life = StatusEffects::endless},
};
static_assert(std::size(statusRules) == static_cast<int>(Status::aura) + 1);
const StatusRule& ruleOf(Status kind) { return statusRules[static_cast<std::size_t>(kind)]; }

// Makes the ice more transparent with each step of the freeze.
void UpdateIceAlpha(const StatusEffect& freeze) {
  IRecycle* ice = freeze.shownEffect.get();
  if (!ice) return;  // it has disappeared with its unit
  ice->alpha = 0.2 * (freeze.life + 1);
}

// Lets the effect do what it does once in each player phase, such as taking health.
void TakeStep(StatusEffect& effect) {
  if (effect.onStep) effect.onStep();

  CardObjectUnitDungeon& owner = effect.owner;
  const bool isHarmlessStep = effect.life > harmfulSteps;  // true for the first step
  const bool takesHealth = effect.damage > 0 && !isHarmlessStep;
  if (takesHealth) {
    owner.ShowHitText(effect.damage);
    owner.DecreaseHP(effect.damage);
  }

  --effect.life;
  if (effect.kind == Status::freeze) {
    UpdateIceAlpha(effect);
    EffectCardDestroy(owner.game, Element::WATER, owner.position());  // a burst of ice
  }
}

}  // namespace

StatusEffect* StatusEffects::find(Status kind, const CardObjectUnitDungeon& owner) {
  for (StatusEffect& effect : effects_) {
    const bool isOnUnit = &effect.owner == &owner;
    if (isOnUnit && effect.kind == kind && !effect.isOver) return &effect;
  }
  return nullptr;
}

bool StatusEffects::isDisabled(const CardObjectUnitDungeon& unit) const {
  for (const StatusEffect& effect : effects_) {
    const bool isOnUnit = &effect.owner == &unit;
    const bool disablesOwner = ruleOf(effect.kind).disablesOwner;
    if (isOnUnit && disablesOwner && !effect.isOver) return true;
  }
  return false;
}

StatusEffect& StatusEffects::Begin(Status kind, CardObjectUnitDungeon& owner, int life) {
  const StatusRule& rule = ruleOf(kind);
  if (life == 0) life = rule.life;
  StatusEffect& effect = effects_.emplace_back(kind, owner, life);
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
  const double totalDamage = effect->damage + damage;
  effect->damage = static_cast<int>(totalDamage);
}

// Takes away the charges of the hero's skills until the fear ends.
void StatusEffects::Frighten(DungeonHero& hero) {
  DungeonSkillsManager& skills = hero.room.mode.skills;
  const std::array<int, 4> formerCharges = skills.skillsCharges();
  skills.SetCharges({});
  StatusEffect& fear = Begin(Status::fear, hero);
  fear.onEnd = [&skills, formerCharges] { skills.SetCharges(formerCharges); };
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
    const bool wasLastStep = effect.life <= 0;
    const bool isOwnerDead = !effect.owner.isAlive();  // the step may have killed it
    if (wasLastStep || isOwnerDead) End(effect);
  }
  isStepping_ = false;
  std::erase_if(effects_, [](const StatusEffect& effect) { return effect.isOver; });
}

}  // namespace battle
