// Resolves the board after a move. This is repeated until no more units are beaten.
#pragma once

#include <vector>

#include "battle/modes/fights.h"
#include "battle/skills/paused_resolution.h"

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
  bool isRunning() const { return state_ != State::idle; }
  void UnitRemoved() { FinishIfDone(); }
  void Clear();

  void AddSavedSkill(Skill& skill) { skillsToComplete_.push_back(&skill); }
  bool isSaved(const Skill& skill) const;

 private:
  // The steps of a pass, in order. Those that handle cards one after another have a second function for this:
  // it is called again when a card is done, and begins the next step after the last one.
  void CountDownLastingEffects();
  void PredebuffProcessSkills();  // skills that act before the spells
  void PredebuffSkillsStep();
  void ProcessDebuf();  // spells, which weaken units
  void DebufStep();
  void ProcessAssist();  // links between neighbours, which strengthen them
  void AssistingStep();
  void ProcessSkills();  // all other skills
  void SkillsStep();
  void ProcessCompare();    // fights; they either end the pass or lead to the last step
  void ProcessEndSkills();  // lets skills finish what they have begun
  void SkillsEndStep();

  // The end of a pass
  void EndPassAfterRemovals();
  void EndPassOnceUnitsHaveFallen();
  void FinishIfDone();
  bool isAnyoneFalling() const;

  // Skills
  using Step = void (Resolution::*)();
  using SkillMethod = void (Skill::*)(PausedResolution);
  enum class ActingTime { beforeSpells, afterSpells };
  void CollectSkills(ActingTime time);
  static bool actsAt(ActingTime time, const CardObjectUnit& unit);
  Skill* TakeNextSkill();
  void RunSkill(Skill& skill, SkillMethod method, Step nextStep);
  void KeepUnfinishedSkills();

  std::vector<CardObjectUnit*> FindUnitsToLink() const;

  ModeBase& mode_;
  enum class State { idle, runningSteps, waitingForFallingUnits } state_ = State::idle;
  bool isRepeatRequested_ = false;        // another pass follows this one
  std::vector<Skill*> skillsToRun_;       // skills that still have to act in this step, starting from the end
  Step nextStep_ = nullptr;               // called when the running skill has finished
  std::vector<Skill*> skillsToComplete_;  // skills that act in the end step, even if their unit has fallen
  std::vector<CardObjectSpell*> spellsToApply_;
  std::vector<CardObjectUnit*> unitsToLink_;
  Fights fights_;
};

}  // namespace battle
