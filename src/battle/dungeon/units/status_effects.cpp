#include "battle/dungeon/units/status_effects.h"

#include <algorithm>
#include <array>
#include <utility>

#include "battle/dungeon/mode_dungeon.h"

namespace battle {

namespace {

struct Habit {
  int life;
  bool disables;
  EffectHandle (*look)(UnitFigure& owner);
};
constexpr std::array habits{
    // number of steps, whether the owner is disabled, effect that is shown
    Habit{4, false, EffectDungeonBleeding},         // bleeding
    Habit{4, false, EffectDungeonPoisoning},        // poisoning
    Habit{4, false, EffectDungeonBurning},          // burning
    Habit{4, true, EffectDungeonFreeze},            // freeze
    Habit{4, true, EffectDungeonStun},              // stun
    Habit{2, true, EffectDungeonRootsStun},         // roots
    Habit{2, false, EffectDungeonDebuffFear},       // fear
    Habit{StatusEffects::endless, false, nullptr},  // aura
};
static_assert(habits.size() == static_cast<int>(Status::aura) + 1);
const Habit& habitOf(Status kind) { return habits[static_cast<std::size_t>(kind)]; }

constexpr int strengthenedLife = 3;

// Makes the ice more transparent with each step of the freeze.
void Thin(const StatusEffect& freeze) {
  if (IRecycle* ice = freeze.shownEffect.get()) ice->alpha = 0.2 * (freeze.life + 1);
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
    return habitOf(effect.kind).disables && &effect.owner == &unit && !effect.isOver;
  });
}

StatusEffect& StatusEffects::Begin(Status kind, CardObjectUnitDungeon& owner, int life) {
  const Habit& habit = habitOf(kind);
  StatusEffect& effect = effects_.emplace_back(kind, owner, life > 0 ? life : habit.life);
  if (habit.look) effect.shownEffect = habit.look(owner);
  if (kind == Status::freeze) Thin(effect);
  return effect;
}

void StatusEffects::Harm(Status kind, CardObjectUnitDungeon& owner, double damage) {
  StatusEffect* effect = find(kind, owner);
  if (!effect) {
    effect = &Begin(kind, owner);
  } else if (effect->life < strengthenedLife) {
    ++effect->life;
  }
  effect->damage = static_cast<int>(effect->damage + damage);
}

void StatusEffects::Frighten(CardObjectUnitDungeon& hero) {
  auto& charges = hero.room.mode.skills.skillsCharges;
  Begin(Status::fear, hero).onEnd = [&charges, had = std::exchange(charges, {})] { charges = had; };
}

void StatusEffects::End(StatusEffect& effect) {
  if (std::exchange(effect.isOver, true)) return;
  effect.shownEffect.end();
  if (effect.onEnd) effect.onEnd();
}

void StatusEffects::Clear() {
  for (StatusEffect& effect : effects_) End(effect);
  if (!isStepping_) effects_.clear();
}

void StatusEffects::Step() {
  isStepping_ = true;
  for (StatusEffect& effect : effects_) {
    if (!effect.isOver && effect.owner.isAlive()) {
      if (effect.onStep) effect.onStep();
      if (effect.damage > 0 && effect.life < habitOf(effect.kind).life) {
        effect.owner.ShowHitText(effect.damage);
        effect.owner.DecreaseHP(effect.damage);
      }
      --effect.life;
      if (effect.kind == Status::freeze) {
        Thin(effect);
        EffectCardDestroy(effect.owner.game, Element::WATER, effect.owner.position());
      }
    }
    if (effect.life <= 0 || !effect.owner.isAlive()) End(effect);
  }
  isStepping_ = false;
  std::erase_if(effects_, [](const StatusEffect& effect) { return effect.isOver; });
}

}  // namespace battle
