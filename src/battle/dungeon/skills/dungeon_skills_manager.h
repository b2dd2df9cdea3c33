// Manages the hero's skills in the dungeon: how many charges they have, and which one is armed, that is,
// selected for use.
#pragma once

#include <array>

#include "battle/dungeon/skills/hero_skills.h"

namespace battle {

class ModeDungeon;

class DungeonSkillsManager {
 public:
  explicit DungeonSkillsManager(ModeDungeon& mode) : mode_(mode) {}

  // Charges of the four skills. The hero keeps them for the whole run.
  std::array<int, 4> skillsCharges{};
  void AwardCharge(runtime::Point from);  // adds a charge to a random skill and shows it flying to the hero
  int TakeCharges(int slot, int count);   // takes up to `count` charges, and returns how many it has taken
  // A random draw below 100 chooses the skill that gets a charge: skill 3 if it is below 10, skill 2 if it is
  // below 20, and skill 1 if it is below 30. Skill 0 gets all others, so its own value isn't used.
  static constexpr std::array chargesProbabilities{50, 30, 20, 10};

  // For the skills bar
  int TakeNewlyCharged();  // returns the skill that has received a charge since the last call, or -1
  int armedSlot() const { return armedSlot_; }  // slot of the armed skill; -1 if no skill is armed
  bool canArm(int slot) const;
  // Disarms the current skill, then arms the one in `slot` unless that is -1. Does nothing outside the
  // player's phase. If `substitute` is set, it is armed in place of the slot's skill, but uses up the slot's
  // charges.
  void PlayerActivateSkill(int slot = -1, const HeroSkill* substitute = nullptr);

  // The armed skill. If it is null, the hero walks and attacks as usual.
  const HeroSkill* armedSkill() const;
  void NextPhase();  // applies the armed skill again, for another phase, and takes a charge for it
  // Takes a charge and disarms the skill at once. It can't be armed again in this phase.
  void SpendCharge();
  void Disarm();  // also ends what the armed skill does to the hero
  void Reset();   // called when the hero leaves the room

  // Hooks that are called once. No skill sets them yet.
  std::function<bool()> playerDeathHook;  // called when the hero has died; returns false to hide the result
  std::function<void()> stepHook;         // called when the hero has taken a step

 private:
  bool isPlayerPhase() const;
  void ApplyArmedSkill();
  int DrawSkill() const;

  ModeDungeon& mode_;
  int newlyChargedSkill_ = -1;
  int armedSlot_ = -1;
  int lockedSlot_ = -1;                         // can't be armed again in this phase; -1 if there is none
  const HeroSkill* substituteSkill_ = nullptr;  // armed in place of the slot's own skill, or null
  EffectHandle aura_;
};

}  // namespace battle
