#include "battle/dungeon/skills/dungeon_skills_manager.h"

#include <algorithm>
#include <utility>

#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr int firstSingleUseSlot = 2;  // skills from this slot on are disarmed after one phase

}  // namespace

void DungeonSkillsManager::AwardCharge(runtime::Point from) {
  const int skill = DrawSkill();
  ++skillsCharges[skill];
  newlyChargedSkill_ = skill;
  mode_.game.sounds.PlaySound("debuff_count_new");
  EffectDungeonSkillCharge(*mode_.room()->playerUnit(), from);
}

// Draws which of the skills gets a new charge.
int DungeonSkillsManager::DrawSkill() const {
  const int draw = mode_.game.random.RandomInt(99);
  for (const int skill : {3, 2, 1}) {
    if (draw < chargesProbabilities[skill]) return skill;
  }
  return 0;
}

int DungeonSkillsManager::TakeCharges(int slot, int count) {
  int& charges = skillsCharges[slot];
  const int takenCharges = std::min(charges, count);
  charges -= takenCharges;
  return takenCharges;
}

int DungeonSkillsManager::TakeNewlyCharged() { return std::exchange(newlyChargedSkill_, -1); }

bool DungeonSkillsManager::canArm(int slot) const {
  if (!isPlayerPhase()) return false;
  const bool hasCharge = skillsCharges[slot] > 0;
  const bool isLocked = slot == lockedSlot_;  // it was used in this phase
  return hasCharge && !isLocked;
}

bool DungeonSkillsManager::isPlayerPhase() const {
  return mode_.room() && mode_.room()->playerPhase.isActive();  // there is no room between two rooms
}

const HeroSkill* DungeonSkillsManager::armedSkill() const {
  const bool isArmed = armedSlot_ >= 0;
  if (!isArmed) return nullptr;
  if (substituteSkill_) return substituteSkill_;
  return &heroSkills[mode_.heroClass()][armedSlot_];
}

void DungeonSkillsManager::PlayerActivateSkill(int slot, const HeroSkill* substitute) {
  if (!isPlayerPhase()) return;
  Disarm();
  const bool isArming = slot >= 0 && canArm(slot);
  if (isArming) {
    armedSlot_ = slot;
    substituteSkill_ = substitute;
    ApplyArmedSkill();
    const char* sound = armedSkill()->sound;
    if (sound) mode_.game.sounds.PlaySound(sound);
  }

  // Some skills change the hero's speed, and with it the cells that he can reach.
  PlayerPhase& playerPhase = mode_.room()->playerPhase;
  if (playerPhase.canWalk()) playerPhase.GlowCells();
}

// Called when the player arms a skill, and again in each player phase in which it is still armed.
void DungeonSkillsManager::ApplyArmedSkill() {
  const HeroSkill& skill = *armedSkill();
  DungeonHero& hero = *mode_.room()->playerUnit();
  if (skill.highlightsBorder) hero.HighlightBorder(true);
  const bool isAuraShown = aura_.running();
  if (skill.aura && !isAuraShown) aura_ = skill.aura(hero);
  if (skill.arm) skill.arm(hero);
}

void DungeonSkillsManager::Disarm() {
  const HeroSkill* skill = armedSkill();
  armedSlot_ = -1;
  aura_.end();
  aura_ = {};
  if (!skill) return;

  // Restores the hero's usual values.
  DungeonHero& hero = *mode_.room()->playerUnit();
  hero.block = hero.stat.block;
  hero.crit = hero.stat.crit;
  hero.evasion = hero.stat.evasion;
  hero.HighlightBorder(false);
  if (skill->disarm) skill->disarm(hero);
}

void DungeonSkillsManager::Reset() {
  Disarm();
  playerDeathHook = nullptr;
  stepHook = nullptr;
}

void DungeonSkillsManager::NextPhase() {
  lockedSlot_ = -1;  // the skill that was spent in the last phase can be armed again
  const bool isArmed = armedSlot_ >= 0;
  if (!isArmed || mode_.isEnded) return;

  const int slot = armedSlot_;
  ApplyArmedSkill();     // again, for this phase
  TakeCharges(slot, 1);  // takes none if a boss has stolen the last one
  const bool isLastCharge = skillsCharges[slot] == 0;
  const bool isForOnePhase = slot >= firstSingleUseSlot;
  if (isLastCharge || isForOnePhase) Disarm();
}

void DungeonSkillsManager::SpendCharge() {
  const bool isArmed = armedSlot_ >= 0;
  if (!isArmed) return;
  lockedSlot_ = armedSlot_;
  TakeCharges(armedSlot_, 1);
  Disarm();
}

}  // namespace battle
