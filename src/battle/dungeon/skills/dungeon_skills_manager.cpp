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
  const int skill = DrawCharge(mode_.game.random);
  ++skillsCharges[skill];
  newlyChargedSkill = skill;
  mode_.game.sounds.PlaySound("debuff_count_new");
  EffectDungeonSkillCharge(*mode_.room->playerUnit, from);
}

bool DungeonSkillsManager::canArm(int slot) const {
  return mode_.room && mode_.room->phases.isPlayerPhase() && skillsCharges[slot] > 0 && slot != lockedSlot_;
}

const HeroSkill* DungeonSkillsManager::armedSkill() const {
  if (armedSlot_ < 0) return nullptr;
  return substituteSkill_ ? substituteSkill_ : &heroSkills[mode_.heroClass][armedSlot_];
}

void DungeonSkillsManager::PlayerActivateSkill(int slot, const HeroSkill* substitute) {
  if (!mode_.room || !mode_.room->phases.isPlayerPhase()) return;
  Disarm();
  if (slot >= 0 && canArm(slot)) {
    armedSlot_ = slot;
    substituteSkill_ = substitute;
    ApplyArmedSkill();
    if (const char* sound = armedSkill()->sound) mode_.game.sounds.PlaySound(sound);
  }
  if (mode_.room->phases.canWalk()) mode_.room->phases.GlowCells();  // some skills change the hero's speed
}

void DungeonSkillsManager::ApplyArmedSkill() {
  const HeroSkill& skill = *armedSkill();
  CardObjectUnitDungeon& hero = *mode_.room->playerUnit;
  if (skill.stat) hero.*skill.stat = skill.value;
  if (skill.highlightsBorder) hero.HighlightBorder(true);
  if (skill.aura && !aura_.running()) aura_ = skill.aura(hero);
  if (skill.arm) skill.arm(hero);
}

void DungeonSkillsManager::Disarm() {
  const HeroSkill* skill = armedSkill();
  armedSlot_ = -1;
  aura_.end();
  aura_ = {};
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
  lockedSlot_ = -1;             // the skill that was spent in the last phase can be armed again
  mode_.room->statuses.Step();  // may kill the hero, which disarms the skill
  if (armedSlot_ < 0 || mode_.isEnded) return;
  const int slot = armedSlot_;
  ApplyArmedSkill();  // again, for this phase
  TakeCharge(slot);
  if (skillsCharges[slot] == 0 || slot >= firstSingleUseSlot) Disarm();
}

void DungeonSkillsManager::SpendCharge() {
  if (armedSlot_ < 0) return;
  lockedSlot_ = armedSlot_;
  TakeCharge(armedSlot_);
  Disarm();
}

// A boss may have stolen the last charge of an armed skill.
void DungeonSkillsManager::TakeCharge(int slot) {
  skillsCharges[slot] = std::max(0, skillsCharges[slot] - 1);
}

}  // namespace battle
