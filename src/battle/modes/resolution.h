// Resolves the board after a move. This is repeated until no more units are beaten.
#pragma once

#include <vector>

#include "battle/effects.h"
#include "battle/modes/effect_comparer.h"
#include "battle/skills/paused_resolution.h"
#include "runtime/timer.h"

namespace battle {

class CardObjectSpell;
class CardObjectUnit;
class ModeBase;
class Skill;

// A pass resolves the board once: skills, spells, links between neighbours, and the comparison of corners.
// Each of its steps calls the next one when it has finished. The pass ends after the last step, when all
// beaten units have left the board. Then the next pass starts if one was requested; otherwise the battle
// continues with the next turn.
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
  // The steps of a pass, in order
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
  void RunSkill(Skill& skill, void (Skill::*act)(PausedResolution), void (Resolution::*next)());

  std::vector<Comparison> FindComparisons() const;
  struct Shown {
    Comparison comparison;
    EffectHandle effect;
  };
  void Show(const Comparison& comparison);
  void Strike(const Shown& shown);
  void Hit(const Comparison& comparison);
  void Destroy(CardObjectUnit& unit);
  CardObjectUnit* TakeUnitToDestroy();
  bool isAnyoneFalling() const;

  ModeBase& mode_;
  bool running_ = false, stepsDone_ = false, again_ = false;
  std::vector<Skill*> skills_;            // skills that still have to act in this step, starting from the end
  void (Resolution::*next_)() = nullptr;  // the step to call when the running skill has finished
  std::vector<Skill*> saved_;             // skills that act in the end step, even if their unit has fallen
  std::vector<CardObjectSpell*> spells_;
  std::vector<CardObjectUnit*> assisting_;
  std::vector<Comparison> toShow_;
  std::vector<Shown> toHit_;
  std::size_t beaten_ = 0;  // units beaten in this pass and still on the board
  runtime::Timer comparersStepTimer_;
};

}  // namespace battle
