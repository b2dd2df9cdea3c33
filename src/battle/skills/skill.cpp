#include "battle/skills/skill.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/rules.h"
#include "battle/user.h"

namespace battle {

Skill::Skill(CardObjectUnit& owner, const SkillRow& row) : settings(row), game(owner.game), owner_(&owner) {}

Mode& Skill::mode() const { return *game.mode; }
int Skill::currentPhase() const { return mode().turnsTotal; }

void Skill::Use(PausedResolution resolution) { resolution.continueWithNextSkill(); }

void Skill::Complete(PausedResolution resolution) {
  if (isUsed_) Clear();
  resolution.continueWithNextSkill();
}

void Skill::OwnerHit(CardObjectUnit&, CardCell*) {}
void Skill::OwnerTakeDamage(CardObjectUnit&, CardCell*) {}

void Skill::Clear() {
  if (!owner_) return;  // removed already
  lastingEffect.end();
  CardObjectUnit& owner = *owner_;
  owner_ = nullptr;
  const bool isOnCard = owner.skill.get() == this;  // false if the card has got another skill
  if (isOnCard) mode().KeepAlive(std::move(owner.skill));
}

void Skill::MarkUsed() {
  isUsed_ = true;
  owner_->SkillContainerVisibility(false);
}

void Skill::MarkUnused() {
  isUsed_ = false;
  owner_->SkillContainerVisibility(true);
}

void Skill::SaveOwnerForOneHealth() {
  CardObjectUnit& unit = *owner_;
  unit.CallOffDefeat();
  unit.setPosition(unit.parentCell->position());  // the centre of its cell, around which it was shaking
  game.side(unit.team).ChangeHealth(-1);
}

void Skill::CompleteInEndStep() { mode().AddSavedSkill(*this); }

void Skill::EndSkillAndResolveBoardAgain(const PausedResolution& resolution) {
  Clear();
  resolution.resolveBoardAgain();
}

CardObjectUnit* Skill::FoeInDirection(int direction) const {
  const CardCell* cell = owner_->parentCell;
  if (!cell) return nullptr;  // the owner has left the board
  CardObjectUnit* neighbour = unitOn(cell->connections[direction]);
  const bool isFoe = neighbour && neighbour->team != owner_->team;
  return isFoe ? neighbour : nullptr;
}

int Skill::FoesCornerInDirection(int direction) const {
  // The cell knows the corners with which the units around it face it, separately for each side.
  const CardCell& cell = *owner_->parentCell;
  return owner_->isPlayers() ? cell.influenceEnemy[direction] : cell.influencePlayer[direction];
}

bool Skill::Ignores(const CardObjectUnit& unit) const { return isIgnoredBy(settings, unit); }

std::vector<CardObjectUnit*> Skill::FoesOnBoard() const {
  std::vector<CardObjectUnit*> foes;
  for (CardObjectUnit* unit : game.scene.units) {
    const bool isFoe = unit->team != owner_->team;
    const bool isOnBoard = unit->parentCell != nullptr;
    if (isFoe && isOnBoard && !Ignores(*unit)) foes.push_back(unit);
  }
  return foes;
}

}  // namespace battle
