// Manages the hero's skills in the dungeon: how many charges they have, and which one is armed, that is,
// selected for use.
#pragma once

#include <array>
#include <functional>

#include "battle/dungeon/skills/hero_skills.h"

namespace battle {

class ModeDungeon;

class DungeonSkillsManager {
 public:
  explicit DungeonSkillsManager(ModeDungeon& mode) : mode_(mode) {}

  // Charges of the four skills. The hero keeps them for the whole run.
  const std::array<int, 4>& skillsCharges() const { return skillsCharges_; }
  // Replaces the charges of all skills, for example while the hero is afraid.
  void SetCharges(const std::array<int, 4>& charges) { skillsCharges_ = charges; }
  void AwardCharge(runtime::Point from);  // adds a charge to a random skill and shows it flying to the hero
  int TakeCharges(int slot, int count);   // takes up to `count` charges, and returns how many it has taken
  int TakeNewlyCharged();  // returns the skill that has received a charge since the last call, or -1
  // Draws the skill from which a boss steals a charge. Skill 0 can be drawn even if it has none.
  int DrawSkillToSteal() const;

  // What the player does with the skills. These do nothing outside the player's phase.
  bool canArm(int slot) const;
  void PlayerActivateSkill(int slot);  // arms this skill in place of the armed one
  void PlayerActivateCure(int slot);   // arms Cure, which uses up the charges of this slot
  void PlayerDisarmSkill();

  // The armed skill. If it is null, the hero walks and attacks as usual.
  const HeroSkill* armedSkill() const { return armedSkill_; }
  int armedSlot() const { return armedSlot_; }  // -1 if no skill is armed
  void NextPhase();  // applies the armed skill again, for another phase, and takes a charge for it
  // Takes a charge and disarms the skill at once. It can't be armed again in this phase.
  void SpendCharge();
  void Disarm();  // also ends what the armed skill does to the hero
  void Reset();   // called when the hero leaves the room

  // Lets a skill react once to the hero's next step, or to his death. `showsResult` returns whether the
  // defeat is shown.
  void AtNextStep(std::function<void()> react) { stepHook_ = std::move(react); }
  void AtDeath(std::function<bool()> showsResult) { deathHook_ = std::move(showsResult); }
  void PlayerStepped();  // also applies the armed skill again, which takes no charge
  bool PlayerDied();     // returns whether the defeat is shown

 private:
  bool isPlayerPhase() const;
  void Arm(int slot, const HeroSkill& skill);
  void ApplyArmedSkill();
  void GlowReachableCells();
  enum class Purpose { award, theft };
  int DrawSkill(Purpose purpose) const;

  ModeDungeon& mode_;
  std::array<int, 4> skillsCharges_{};
  int newlyChargedSkill_ = -1;
  const HeroSkill* armedSkill_ = nullptr;
  int armedSlot_ = -1;   // the slot whose charges the armed skill uses up
  int lockedSlot_ = -1;  // can't be armed again in this phase; -1 if there is none
  EffectHandle aura_;    // of the armed skill
  std::function<void()> stepHook_;
  std::function<bool()> deathHook_;
};

}  // namespace battle
