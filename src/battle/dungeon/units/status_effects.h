// Status effects, such as poison, which last for several phases. Each takes one step at the start of every
// player phase, in the order in which they began. It ends after its last step or when its owner dies.
#pragma once

#include <functional>
#include <list>

#include "battle/effects.h"

namespace battle {

class CardObjectUnitDungeon;
class DungeonHero;

enum class Status {
  bleeding,
  poisoning,
  burning,  // bleeding, poisoning and burning take health in each step but the first
  freeze,
  stun,
  roots,  // freeze, stun and roots disable their owner
  fear,   // takes away the hero's charges until it ends
  aura,   // calls StatusEffect::onStep in each step
};

struct StatusEffect {
  const Status kind;
  CardObjectUnitDungeon& owner;
  int life;  // steps left
  int damage = 0;
  std::function<void()> onStep;  // called in each step of an aura
  // Called when the effect ends, even if it ends because the hero leaves the room.
  std::function<void()> onEnd;
  EffectHandle shownEffect;
  bool isOver = false;
};

class StatusEffects {
 public:
  static constexpr int endless = 1'000'000;

  ~StatusEffects() { Clear(); }

  // Returns null if the owner has no effect of this kind.
  StatusEffect* find(Status kind, const CardObjectUnitDungeon& owner);
  bool isDisabled(const CardObjectUnitDungeon& unit) const;  // by a freeze, stun or roots

  // Begins an effect. If `life` is 0, it lasts for the usual number of steps.
  StatusEffect& Begin(Status kind, CardObjectUnitDungeon& owner, int life = 0);
  // Begins an effect that takes health. If the owner already has it, prolongs it and adds to its damage.
  void Harm(Status kind, CardObjectUnitDungeon& owner, double damage);
  void Frighten(DungeonHero& hero);
  void End(StatusEffect& effect);
  void Clear();

  void Step();  // advances all effects by one step, including those that begin during it
  bool isStepping() const { return isStepping_; }

 private:
  std::list<StatusEffect> effects_;
  bool isStepping_ = false;
};

}  // namespace battle
