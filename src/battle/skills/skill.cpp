#include "battle/skills/skill.h"

#include <array>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/rules.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

namespace {

// Ogres and golems can raise a corner to the same value. An ogre ignores them while they have their skill.
constexpr std::array ragingUnits{"c_yellow_ogre", "c_green_golem"};
// Units that make foes change sides, but not each other
constexpr std::array hypnotists{"c_red_alchemist", "c_blue_wizard", "c_green_druid", "c_yellow_lich"};

}  // namespace

Skill::Skill(CardObjectUnit& owner, const SkillRow& row) : settings(row), game(owner.game), owner_(&owner) {}

Mode& Skill::mode() const { return *game.mode; }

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
  std::erase(mode().CARDS_TO_DESTROY, &unit);  // the units that will be defeated
  unit.isAttacked = unit.isShaking = false;
  unit.setPosition(unit.parentCell->position());  // the centre of its cell, around which it was shaking
  game.side(unit.team).ChangeHealth(-1);
}

void Skill::CompleteInEndStep() { mode().AddSavedSkill(*this); }

void Skill::EndSkillAndResolveBoardAgain(const PausedResolution& resolution) {
  Clear();
  resolution.resolveBoardAgain();
}

void Skill::StartCountdown() {
  phasesLeft_ = 3;
  lastCountedPhase_ = mode().turnsTotal;  // `turnsTotal` counts phases
}

void Skill::CountDownOncePerPhase() {
  const int currentPhase = mode().turnsTotal;  // `turnsTotal` counts phases
  const bool isNewPhase = currentPhase != lastCountedPhase_;
  if (phasesLeft_ == 0 || !isNewPhase) return;
  lastCountedPhase_ = currentPhase;
  --phasesLeft_;
  DecreaseCount(lastingEffect);  // on the screen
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

bool Skill::Ignores(const CardObjectUnit& unit) const {
  const auto ignores = [&](IgnoredKind kind) { return (settings.ignored & kind) != 0; };
  if (ignores(IMMUNE) && unit.isImmune) return true;
  if (ignores(FROZEN) && unit.HasAction(Action::FROZEN)) return true;
  if (ignores(GHOST) && unit.HasAction(Action::GHOST)) return true;
  if (ignores(ANTIMAGIC) && unit.HasAction(Action::ANTIMAGIC)) return true;

  const bool isBeaten = unit.isAttacked || unit.isDestroyed;
  if (ignores(BEATEN) && isBeaten) return true;
  if (ignores(LEAVING) && unit.isPreparedToRemove) return true;
  const bool canAttack = unit.damage > 0;
  if (ignores(HARMLESS) && !canAttack) return true;

  if (ignores(MEKKA) && unit.name == "c_red_mekka") return true;
  if (ignores(MINOTAUR) && unit.name == "c_green_minotaur") return true;
  if (ignores(HYPNOTIST) && runtime::holds(hypnotists, unit.name)) return true;
  const Skill* skill = unit.skill.get();
  if (ignores(RAGING) && skill && runtime::holds(ragingUnits, unit.name)) return true;
  const bool isRival = skill && !skill->isUsed() && skill->settings.rule == settings.rule;
  return ignores(RIVAL) && isRival;
}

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
