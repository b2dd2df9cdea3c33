#include "battle/dungeon/skills/dungeon_skills_manager.h"

#include <algorithm>
#include <utility>

#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr int firstOneShot = 2;

}  // namespace

void DungeonSkillsManager::AwardCharge(runtime::Point from) {
  const int skill = DrawCharge(mode_.game.random);
  ++skillsCharges[skill];
  newlyChargedSkill = skill;
  mode_.game.sounds.PlaySound("debuff_count_new");
  EffectDungeonSkillCharge(*mode_.room->playerUnit, from);
}

bool DungeonSkillsManager::canArm(int slot) const {
  return mode_.room && mode_.room->phases.isPlayerPhase() && skillsCharges[slot] > 0 && slot != resting_;
}

const HeroSkill* DungeonSkillsManager::armedSkill() const {
  if (armed_ < 0) return nullptr;
  return other_ ? other_ : &heroSkills[mode_.heroClass][armed_];
}

void DungeonSkillsManager::PlayerActivateSkill(int slot, const HeroSkill* other) {
  if (!mode_.room || !mode_.room->phases.isPlayerPhase()) return;
  Disarm();
  if (slot >= 0 && canArm(slot)) {
    armed_ = slot;
    other_ = other;
    Arm();
    if (const char* sound = armedSkill()->sound) mode_.game.sounds.PlaySound(sound);
  }
  if (mode_.room->phases.canWalk()) mode_.room->phases.GlowCells();  // some skills change the hero's speed
}

void DungeonSkillsManager::Arm() {
  const HeroSkill& skill = *armedSkill();
  CardObjectUnitDungeon& hero = *mode_.room->playerUnit;
  if (skill.stat) hero.*skill.stat = skill.value;
  if (skill.highlightsBorder) hero.HighlightBorder(true);
  if (skill.aura && !aura_.running()) aura_ = skill.aura(hero);
  if (skill.arm) skill.arm(hero);
}

void DungeonSkillsManager::Disarm() {
  const HeroSkill* skill = armedSkill();
  armed_ = -1;
  std::exchange(aura_, {}).end();
  if (!skill) return;
  CardObjectUnitDungeon& hero = *mode_.room->playerUnit;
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

void DungeonSkillsManager::PlayerPhase() {
  resting_ = -1;
  mode_.room->statuses.Step();
  if (armed_ < 0 || mode_.isEnded) return;
  const int slot = armed_;
  Arm();
  skillsCharges[slot] = std::max(0, skillsCharges[slot] - 1);
  if (skillsCharges[slot] == 0 || slot >= firstOneShot) Disarm();
}

void DungeonSkillsManager::SpendCharge() {
  if (armed_ < 0) return;
  resting_ = armed_;
  skillsCharges[armed_] = std::max(0, skillsCharges[armed_] - 1);
  Disarm();
}

}  // namespace battle
