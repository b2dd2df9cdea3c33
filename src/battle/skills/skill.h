// The skill of a unit, and when the resolution runs it.
#pragma once

#include <vector>

#include "battle/effects.h"
#include "battle/skills/paused_resolution.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectUnit;
class Mode;
struct SkillRow;

class Skill {
 public:
  // When the functions of a skill are called. Normally, this is Use after the spells have taken effect, and
  // Complete after the units have fought.
  enum Condition {
    U_SETUP = 0,
    U_DEBUFF = 1,       // Use is called before the spells take effect
    U_ASSIST = 2,       // the skill is never called
    U_HIT = 3,          // OwnerHit is also called when the owner hits a unit
    U_TAKE_DAMAGE = 4,  // OwnerTakeDamage is also called when the owner is hit
    U_AFTER_CALCS = 5   // the same as U_SETUP
  };

  Skill(CardObjectUnit& owner, const SkillRow& row);
  virtual ~Skill() = default;

  CardObjectUnit* owner() const { return owner_; }  // null after Clear
  const SkillRow& settings;
  bool isUsed() const { return isUsed_; }  // has acted; the next call of Complete removes it from its card
  virtual int phasesLeft() const { return 0; }  // until the skill's countdown ends; 0 if there is none

  virtual void Activate() {}  // called when the card has got its skill
  // Use lets the skill act while the board is resolved, and Complete lets it finish afterwards. Both must
  // call one of the functions of `resolution` exactly once, possibly after an animation.
  virtual void Use(PausedResolution resolution);
  virtual void Complete(PausedResolution resolution);
  // Called while a hit is applied. A skill that can't finish at once calls CompleteInEndStep, and does the
  // rest in Complete.
  virtual void OwnerHit(CardObjectUnit& target, CardCell* targetCell);
  virtual void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell);
  enum class Fate { falls, staysOnBoard };
  // Called before a beam, a rocket or a counterstrike destroys the owner. Returns what happens to the owner.
  virtual Fate ReactToStrike(CardObjectUnit& /*striker*/) { return Fate::falls; }
  // Whether a foe's skill may end this one. False while it is returning units to their hands.
  virtual bool canBeTakenAway() const { return true; }
  // Removes the skill from its card. The object exists until the battle ends, since callbacks may still use
  // it.
  virtual void Clear();

 protected:
  Game& game;
  Mode& mode() const;
  int currentPhase() const;    // the number of phases since the battle began
  EffectHandle lastingEffect;  // an effect that is shown until the skill ends

  void MarkUsed();    // marks the skill as used, also on its card
  void MarkUnused();  // lets the skill act again
  // Makes sure that Complete is called in the end step, even if the owner falls before that.
  void CompleteInEndStep();
  // Removes the skill from its card and resolves the board again.
  void EndSkillAndResolveBoardAgain(const PausedResolution& resolution);
  // Keeps the beaten owner from being destroyed. Its side loses 1 health, as if the unit had fallen.
  void SaveOwnerForOneHealth();

  // The opponent's unit in the next cell of that direction, or null.
  CardObjectUnit* FoeInDirection(int direction) const;
  // Returns the value of the corner with which the opponent's unit in this direction touches the owner, as it
  // was when the step began. 0 if there is no such unit.
  int FoesCornerInDirection(int direction) const;
  // Returns the opponent's units on the board, except those that the skill ignores.
  std::vector<CardObjectUnit*> FoesOnBoard() const;
  bool Ignores(const CardObjectUnit& unit) const;  // see SkillRow::ignored

 private:
  CardObjectUnit* owner_;
  bool isUsed_ = false;
};

namespace SkillsData {
// Creates the skill for the unit's name, if there is one. It replaces the unit's old skill.
void Get(CardObjectUnit& owner);
}  // namespace SkillsData

}  // namespace battle
