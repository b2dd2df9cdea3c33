// What a skilled unit can do, and when the resolution asks it to.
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
    U_SETUP = 0,        // in the skill step and the end step, like all but the next two
    U_DEBUFF = 1,       // before the spells
    U_ASSIST = 2,       // never
    U_HIT = 3,          // and told when its owner hits
    U_TAKE_DAMAGE = 4,  // and told when its owner is hit
    U_AFTER_CALCS = 5
  };

  Skill(CardObjectUnit& owner, const SkillRow& row);
  virtual ~Skill() = default;

  CardObjectUnit* owner() const { return owner_; }  // none once it has been cleared
  const SkillRow& row;
  Condition useCondition;
  bool isUsed = false;  // it has acted: the next Complete takes it off its card
  int phasesLeft = 0;   // of a countdown

  virtual void Activate() {}
  // Each ends the hold once, at once or after an animation. These go on with the step.
  virtual void Use(Hold hold);
  virtual void Complete(Hold hold);
  // Inside a hit. Whoever wants to act on it asks the mode for a Complete with AddSavedSkill.
  virtual void OwnerHit(CardObjectUnit& target, CardCell* targetCell);
  virtual void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell);
  // A beam, a rocket or a counterstrike is about to destroy its owner. True: the owner stays after all.
  virtual bool OwnerStruck(CardObjectUnit& /*striker*/) { return false; }
  virtual void Clear();  // leaves its card; it can still be called until the battle ends

 protected:
  void Spend();                   // it has acted, which its card shows
  void Finish(const Hold& hold);  // leaves its card, and the board is resolved anew
  // Only phases in which the board is resolved count, and each of them once.
  void StartCountdown(int phases = 3);
  bool CountPhase();  // asked in every pass; true when one has gone by
  // The opponent's unit in the next cell of that direction, if there is one.
  CardObjectUnit* Foe(int direction) const;
  int FacingCorner(int direction) const;              // of that unit when the step began
  bool PassesOver(const CardObjectUnit& unit) const;  // as its row says
  std::vector<CardObjectUnit*> Foes() const;  // the opponent's units on cells that it doesn't pass over

  Game& game;
  EffectUse sign;  // a picture that ends with the skill
  Mode& mode() const;

 private:
  CardObjectUnit* owner_;
  int countedTurn_ = 0;
};

namespace SkillsData {
void Get(CardObjectUnit& owner);  // gives the card its skill, if its name has one; clears an old one first
}

}  // namespace battle
