// Resolves the board in passes, one at a time, until no more units fall.
#pragma once

#include <vector>

#include "battle/effects.h"
#include "battle/modes/effect_comparer.h"
#include "battle/skills/hold.h"
#include "runtime/timer.h"

namespace battle {

class CardObjectSpell;
class CardObjectUnit;
class ModeBase;
class Skill;

// The steps of a pass are chained by callbacks. A pass ends when its last step is done and every fallen unit
// has left the board. Then the next pass starts if one was requested; otherwise the turn is handed over.
class Resolution {
 public:
  explicit Resolution(ModeBase& mode);

  void Start();  // if a pass is running, requests another one after it
  bool isRunning() const { return running_; }
  void UnitRemoved() { FinishIfDone(); }
  void Clear();

  void AddSavedSkill(Skill& skill) { saved_.push_back(&skill); }
  bool isSaved(const Skill& skill) const;

 private:
  // The steps, in order
  void PredebuffProcessSkills();
  void PredebuffSkillsStep();
  void ProcessDebuf();
  void DebufStep();
  void ProcessAssist();
  void AssistingStep();
  void ProcessSkills();
  void SkillsStep();
  void ProcessCompare();
  void CompareStep();
  void ProcessEndSkills();
  void SkillsEndStep();
  void EndSteps();
  void FinishIfDone();

  enum class Collect { beforeSpells, later };
  void CollectSkills(Collect which);
  Skill* TakeSkill();
  void RunSkill(Skill& skill, void (Skill::*act)(Hold), void (Resolution::*next)());

  std::vector<Comparison> FindComparisons() const;
  struct Shown {
    Comparison comparison;
    EffectUse effect;
  };
  void Show(const Comparison& comparison);
  void Strike(const Shown& shown);
  void Hit(const Comparison& comparison);
  void Destroy(CardObjectUnit& unit);
  CardObjectUnit* TakeUnitToDestroy();
  bool isAnyoneFalling() const;

  ModeBase& mode_;
  bool running_ = false, stepsDone_ = false, again_ = false;
  std::vector<Skill*> skills_;            // left in this step, taken from the end
  void (Resolution::*next_)() = nullptr;  // called when the running skill is done
  std::vector<Skill*> saved_;             // wait for the end step
  std::vector<CardObjectSpell*> spells_;
  std::vector<CardObjectUnit*> assisting_;
  std::vector<Comparison> toShow_;
  std::vector<Shown> toHit_;
  std::size_t beaten_ = 0;  // units beaten in this pass and still on the board
  runtime::Timer comparersStepTimer_;
};

}  // namespace battle
