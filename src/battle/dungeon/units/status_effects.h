// What lasts on a unit. Every status effect takes one step at the start of each player phase, in the order in
// which they began, until its life is over or its owner falls.
#pragma once

#include <functional>
#include <list>

#include "battle/effects.h"

namespace battle {

class CardObjectUnitDungeon;

enum class Status {
  bleeding,
  poisoning,
  burning,  // take health at each step but the first
  freeze,
  stun,
  roots,  // disable
  fear,   // darkens the hero's skills
  aura,   // follows a rule of its own
};

struct StatusEffect {
  const Status kind;
  CardObjectUnitDungeon& owner;
  int life;  // steps left
  int damage = 0;
  std::function<void()> step;   // an aura's rule
  std::function<void()> ended;  // also when the room is left
  EffectUse look;
  bool isOver = false;
};

class StatusEffects {
 public:
  static constexpr int endless = 1'000'000;

  ~StatusEffects() { Clear(); }

  StatusEffect* find(Status kind, const CardObjectUnitDungeon& owner);  // none: it has none
  bool isDisabled(const CardObjectUnitDungeon& unit) const;

  StatusEffect& Begin(Status kind, CardObjectUnitDungeon& owner, int life = 0);  // 0: as usual for its kind
  void Harm(Status kind, CardObjectUnitDungeon& owner, double damage);           // begins or strengthens
  void Frighten(CardObjectUnitDungeon& hero);
  void End(StatusEffect& effect);
  void Clear();

  void Step();  // one that begins meanwhile takes its first step, too
  bool isStepping() const { return isStepping_; }

 private:
  std::list<StatusEffect> effects_;
  bool isStepping_ = false;
};

}  // namespace battle
