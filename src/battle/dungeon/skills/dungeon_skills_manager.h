// Which of the hero's skills is armed, and what it costs.
#pragma once

#include <array>

#include "battle/dungeon/skills/hero_skills.h"

namespace battle {

class ModeDungeon;

class DungeonSkillsManager {
 public:
  explicit DungeonSkillsManager(ModeDungeon& mode) : mode_(mode) {}

  // Charges, for the whole run
  std::array<int, 4> skillsCharges{};
  void Award(runtime::Point from);  // one that a draw decides on; it is his before it has flown to him
  int flashed = -1;                 // the skill of the latest one, until the skills bar has shown it

  // What the skills bar shows and asks for
  int armed() const { return armed_; }  // -1: none
  bool canArm(int slot) const;
  // Releases the last one; nothing outside the player's phase. Another skill in place of the slot's costs the
  // slot's charges.
  void PlayerActivateSkill(int slot = -1, const HeroSkill* other = nullptr);

  // For the phases
  const HeroSkill* current() const;  // none: ordinary blows and steps
  void PlayerPhase();  // status effects take a step, the armed skill acts again and costs a charge
  void Spend();        // costs it at once, and the skill rests until the next phase
  void Release();      // the hero has fallen
  void Reset();        // the room is left

  // Asked once, by whoever sets them. No skill does yet.
  std::function<bool()> playerDeathHook;  // the hero has fallen; false: no box says so
  std::function<void()> stepHook;         // he has finished a step

 private:
  void Arm();

  ModeDungeon& mode_;
  int armed_ = -1, resting_ = -1;
  const HeroSkill* other_ = nullptr;  // in place of the armed slot's
  EffectUse aura_;
};

}  // namespace battle
