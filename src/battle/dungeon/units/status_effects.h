// Status effects, such as poison, which last for several phases. Each takes one step at the start of every
// player phase, in the order in which they began. It ends after its last step or when its owner dies.
#pragma once

#include <functional>
#include <list>

#include "battle/effects.h"

namespace battle {

class CardObjectUnitDungeon;

enum class Status {
  bleeding,
  poisoning,
  burning,  // bleeding, poisoning and burning take health in each step but the first
  freeze,
  stun,
  roots,  // freeze, stun and roots disable their owner
  fear,   // takes away the hero's charges until it ends
  aura,   // follows a rule of its own, `step`
};

struct StatusEffect {
  const Status kind;
  CardObjectUnitDungeon& owner;
  int life;  // steps left
  int damage = 0;
  std::function<void()> step;   // an aura's rule
  std::function<void()> ended;  // called at its end, also when the room is left
  EffectUse look;
  bool isOver = false;
};

class StatusEffects {
 public:
  static constexpr int endless = 1'000'000;

  ~StatusEffects() { Clear(); }

  StatusEffect* find(Status kind, const CardObjectUnitDungeon& owner);  // null: it has none
  bool isDisabled(const CardObjectUnitDungeon& unit) const;

  StatusEffect& Begin(Status kind, CardObjectUnitDungeon& owner, int life = 0);  // 0: usual number of steps
  void Harm(Status kind, CardObjectUnitDungeon& owner, double damage);  // begins an effect or strengthens it
  void Frighten(CardObjectUnitDungeon& hero);
  void End(StatusEffect& effect);
  void Clear();

  void Step();  // effects that begin during the step take their first step at once
  bool isStepping() const { return isStepping_; }

 private:
  std::list<StatusEffect> effects_;
  bool isStepping_ = false;
};

}  // namespace battle
