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
  void Award(runtime::Point from);  // adds a charge to a random skill and shows it flying to the hero
  int flashed = -1;                 // the skill that got the latest charge, until the skills bar has shown it

  // For the skills bar
  int armed() const { return armed_; }  // -1: none
  bool canArm(int slot) const;
  // Disarms the current skill, then arms the one in `slot`; -1: none. Does nothing outside the player's
  // phase. `other` replaces the slot's skill, but uses up the slot's charges.
  void PlayerActivateSkill(int slot = -1, const HeroSkill* other = nullptr);

  // For the phases
  const HeroSkill* current() const;  // null: the hero walks and attacks as usual
  void PlayerPhase();  // advances the status effects, applies the armed skill again and takes a charge for it
  void Spend();        // takes a charge at once; the skill can't be armed again in this phase
  void Release();      // disarms the skill
  void Reset();        // called when the hero leaves the room

  // Hooks that are called once. No skill sets them yet.
  std::function<bool()> playerDeathHook;  // called when the hero has fallen; false: the result isn't shown
  std::function<void()> stepHook;         // called when the hero has finished a step

 private:
  void Arm();

  ModeDungeon& mode_;
  int armed_ = -1, resting_ = -1;
  const HeroSkill* other_ = nullptr;  // used in place of the armed slot's skill
  EffectUse aura_;
};

}  // namespace battle
