#include "battle/skills/skill.h"

#include <utility>

#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/modes/mode_base.h"

namespace battle {

ModeBase& Skill::mode() const { return *owner_->game.mode; }

void Skill::Use(Hold hold) { hold.goOn(); }

void Skill::Complete(Hold hold) {
  if (isUsed) Clear();
  hold.goOn();
}

void Skill::OwnerHit(CardObjectUnit& target, CardCell*) { hitTarget_ = &target; }
void Skill::OwnerTakeDamage(CardObjectUnit& instigator, CardCell*) { damageInstigator_ = &instigator; }

void Skill::Clear() {
  if (!owner_) return;
  CardObjectUnit& owner = *std::exchange(owner_, nullptr);
  hitTarget_ = damageInstigator_ = nullptr;
  if (owner.skill.get() == this) owner.game.mode->Keep(std::move(owner.skill));
}

}  // namespace battle
