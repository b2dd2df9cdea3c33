// What a skilled unit can do, and when the resolution asks it to.
#pragma once

#include "battle/modes/hold.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectUnit;
class ModeBase;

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

  explicit Skill(CardObjectUnit& owner) : owner_(&owner) {}
  virtual ~Skill() = default;

  CardObjectUnit* owner() const { return owner_; }  // none once it has been cleared
  Condition useCondition = U_SETUP;
  bool isUsed = false;  // it has acted: the next Complete takes it off its card

  virtual void Activate() {}
  // Each ends the hold once, at once or after an animation. These go on with the step.
  virtual void Use(Hold hold);
  virtual void Complete(Hold hold);
  // Inside a hit. Whoever wants to act on it asks the mode for a Complete with AddSavedSkill.
  virtual void OwnerHit(CardObjectUnit& target, CardCell* targetCell);
  virtual void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell);
  virtual void Clear();  // leaves its card; it can still be called until the battle ends

 protected:
  ModeBase& mode() const;
  CardObjectUnit* hitTarget_ = nullptr;
  CardObjectUnit* damageInstigator_ = nullptr;

 private:
  CardObjectUnit* owner_;
};

namespace SkillsData {
void Get(CardObjectUnit& owner);  // gives the card its skill, if its name has one; clears an old one first
}

}  // namespace battle
