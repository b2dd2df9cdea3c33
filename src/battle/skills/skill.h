// The skill of a unit, and when the resolution runs it.
#pragma once

#include <vector>

#include "battle/effects.h"
#include "battle/skills/hold.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectUnit;
class Mode;
struct SkillRow;

class Skill {
 public:
  enum Condition {
    U_SETUP = 0,        // acts in the skill step and the end step, as do the last three
    U_DEBUFF = 1,       // acts before the spells
    U_ASSIST = 2,       // never acts
    U_HIT = 3,          // OwnerHit is called, too
    U_TAKE_DAMAGE = 4,  // OwnerTakeDamage is called, too
    U_AFTER_CALCS = 5
  };

  Skill(CardObjectUnit& owner, const SkillRow& row);
  virtual ~Skill() = default;

  CardObjectUnit* owner() const { return owner_; }  // null after Clear
  const SkillRow& row;
  Condition useCondition;
  bool isUsed = false;  // has acted; the next Complete removes it from its card
  int phasesLeft = 0;   // of a countdown

  virtual void Activate() {}
  // Each must end the hold exactly once, possibly after an animation. By default the step just continues.
  virtual void Use(Hold hold);
  virtual void Complete(Hold hold);
  // Called during a hit. To act on it, a skill calls the mode's AddSavedSkill and waits for Complete.
  virtual void OwnerHit(CardObjectUnit& target, CardCell* targetCell);
  virtual void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell);
  // Called before a beam, a rocket or a counterstrike destroys the owner. Returns true if the owner stays.
  virtual bool OwnerStruck(CardObjectUnit& /*striker*/) { return false; }
  virtual void Clear();  // removes it from its card; callbacks may still use it until the battle ends

 protected:
  void Spend();                   // marks the skill as used, also on its card
  void Finish(const Hold& hold);  // removes the skill from its card and resolves the board again
  // Starts a countdown of phases. Each phase in which the board is resolved counts once.
  void StartCountdown(int phases = 3);
  bool CountPhase();  // called in every pass; true if a new phase has begun
  // The opponent's unit in the next cell of that direction, or null.
  CardObjectUnit* Foe(int direction) const;
  int FacingCorner(int direction) const;              // that unit's facing corner when the step began
  bool PassesOver(const CardObjectUnit& unit) const;  // true if the card's row lists this kind of unit
  std::vector<CardObjectUnit*> Foes() const;  // the opponent's units on the board, except those passed over

  Game& game;
  EffectUse sign;  // an effect that is shown until the skill ends
  Mode& mode() const;

 private:
  CardObjectUnit* owner_;
  int countedTurn_ = 0;
};

namespace SkillsData {
void Get(CardObjectUnit& owner);  // creates the skill for the card's name, if any; clears an old one first
}

}  // namespace battle
