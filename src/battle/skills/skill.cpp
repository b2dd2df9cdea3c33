#include "battle/skills/skill.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/rules.h"

namespace battle {

Skill::Skill(CardObjectUnit& owner, const SkillRow& row)
    : row(row), useCondition(row.condition), game(owner.game), owner_(&owner) {}

Mode& Skill::mode() const { return *game.mode; }

void Skill::Use(PausedResolution resolution) { resolution.resume(); }

void Skill::Complete(PausedResolution resolution) {
  if (isUsed) Clear();
  resolution.resume();
}

void Skill::OwnerHit(CardObjectUnit&, CardCell*) {}
void Skill::OwnerTakeDamage(CardObjectUnit&, CardCell*) {}

void Skill::Clear() {
  if (!owner_) return;
  lastingEffect.end();
  CardObjectUnit& owner = *std::exchange(owner_, nullptr);
  if (owner.skill.get() == this) mode().KeepAlive(std::move(owner.skill));
}

void Skill::MarkUsed() {
  isUsed = true;
  owner_->SkillContainerVisibility(false);
}

void Skill::EndAndRestart(const PausedResolution& resolution) {
  Clear();
  resolution.restart();
}

void Skill::StartCountdown(int phases) {
  phasesLeft = phases;
  countedTurn_ = mode().turnsTotal;
}

bool Skill::CountPhase() {
  if (phasesLeft == 0 || countedTurn_ == mode().turnsTotal) return false;
  countedTurn_ = mode().turnsTotal;
  --phasesLeft;
  return true;
}

CardObjectUnit* Skill::Foe(int direction) const {
  CardObjectUnit* unit = owner_->parentCell ? unitOn(owner_->parentCell->connections[direction]) : nullptr;
  return unit && unit->team != owner_->team ? unit : nullptr;
}

int Skill::FacingCorner(int direction) const {
  const CardCell& cell = *owner_->parentCell;
  return (owner_->team == 0 ? cell.influenceEnemy : cell.influencePlayer)[direction];
}

bool Skill::Ignores(const CardObjectUnit& unit) const {
  const auto any = [&](IgnoredKind kind, bool isSuch) { return (row.ignored & kind) != 0 && isSuch; };
  return any(IMMUNE, unit.isImmune) || any(FROZEN, unit.HasAction(Action::FROZEN)) ||
         any(GHOST, unit.HasAction(Action::GHOST)) || any(ANTIMAGIC, unit.HasAction(Action::ANTIMAGIC)) ||
         any(BEATEN, unit.isAttacked || unit.isDestroyed) || any(LEAVING, unit.isPreparedToRemove) ||
         any(HARMLESS, unit.damage <= 0) || any(MEKKA, unit.name == "c_red_mekka") ||
         any(MINOTAUR, unit.name == "c_green_minotaur") ||
         any(RAGING, unit.skill && (unit.name == "c_yellow_ogre" || unit.name == "c_green_golem")) ||
         any(HYPNOTIST, unit.name == "c_red_alchemist" || unit.name == "c_blue_wizard" ||
                            unit.name == "c_green_druid" || unit.name == "c_yellow_lich") ||
         any(RIVAL, unit.skill && !unit.skill->isUsed && unit.skill->row.rule == row.rule);
}

std::vector<CardObjectUnit*> Skill::Foes() const {
  std::vector<CardObjectUnit*> foes;
  for (CardObjectUnit* unit : game.scene.units) {
    if (unit->parentCell && unit->team != owner_->team && !Ignores(*unit)) foes.push_back(unit);
  }
  return foes;
}

}  // namespace battle
