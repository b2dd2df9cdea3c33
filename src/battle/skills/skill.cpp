#include "battle/skills/skill.h"

#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/modes/mode_base.h"

namespace battle {

ModeBase& Skill::mode() const { return *owner_->game.mode; }
void Skill::Use() {}
void Skill::Complete() {}
void Skill::OwnerHit(CardObjectUnit& target, CardCell*) { hitTarget_ = &target; }
void Skill::OwnerTakeDamage(CardObjectUnit& instigator, CardCell*) { damageInstigator_ = &instigator; }
void Skill::Clear() { owner_ = nullptr; }
void SkillsData::Get(CardObjectUnit&) {}

}  // namespace battle
