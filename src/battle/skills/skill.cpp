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
#include "runtime/lists.h"

namespace battle {

namespace {

// Ogres and golems can raise a corner to the same value. An ogre ignores them while they have their skill.
constexpr std::array ragingUnits{"c_yellow_ogre", "c_green_golem"};
// Units that make foes change sides, but not each other
constexpr std::array hypnotists{"c_red_alchemist", "c_blue_wizard", "c_green_druid", "c_yellow_lich"};

}  // namespace

Skill::Skill(CardObjectUnit& owner, const SkillRow& row)
    : settings(row), useCondition(row.condition), game(owner.game), owner_(&owner) {}

Mode& Skill::mode() const { return *game.mode; }

void Skill::Use(PausedResolution resolution) { resolution.continueWithNextSkill(); }

void Skill::Complete(PausedResolution resolution) {
  if (isUsed) Clear();
  resolution.continueWithNextSkill();
}

void Skill::OwnerHit(CardObjectUnit&, CardCell*) {}
void Skill::OwnerTakeDamage(CardObjectUnit&, CardCell*) {}

void Skill::Clear() {
  if (!owner_) return;
  lastingEffect.end();
  CardObjectUnit& owner = *owner_;
  owner_ = nullptr;
  const bool isOnCard = owner.skill.get() == this;
  if (isOnCard) mode().KeepAlive(std::move(owner.skill));
}

void Skill::MarkUsed() {
  isUsed = true;
  owner_->SkillContainerVisibility(false);
}

void Skill::CompleteInEndStep() { mode().AddSavedSkill(*this); }

void Skill::EndSkillAndResolveBoardAgain(const PausedResolution& resolution) {
  Clear();
  resolution.resolveBoardAgain();
}

void Skill::StartCountdown(int phases) {
  phasesLeft = phases;
  lastCountedPhase_ = mode().turnsTotal;  // which counts phases
}

void Skill::CountDownOncePerPhase() {
  const bool isNewPhase = mode().turnsTotal != lastCountedPhase_;  // `turnsTotal` counts phases
  if (phasesLeft == 0 || !isNewPhase) return;
  lastCountedPhase_ = mode().turnsTotal;
  --phasesLeft;
  DecreaseCount(lastingEffect);  // on the screen
}

CardObjectUnit* Skill::Foe(int direction) const {
  const CardCell* cell = owner_->parentCell;
  CardObjectUnit* neighbour = cell ? unitOn(cell->connections[direction]) : nullptr;
  const bool isFoe = neighbour && neighbour->team != owner_->team;
  return isFoe ? neighbour : nullptr;
}

int Skill::FoesCorner(int direction) const {
  const CardCell& cell = *owner_->parentCell;
  return owner_->isPlayers() ? cell.influenceEnemy[direction] : cell.influencePlayer[direction];
}

bool Skill::Ignores(const CardObjectUnit& unit) const {
  const auto ignoresAs = [&](IgnoredKind kind, bool isOfKind) {
    return isOfKind && (settings.ignored & kind) != 0;
  };
  return ignoresAs(IMMUNE, unit.isImmune) || ignoresAs(FROZEN, unit.HasAction(Action::FROZEN)) ||
         ignoresAs(GHOST, unit.HasAction(Action::GHOST)) ||
         ignoresAs(ANTIMAGIC, unit.HasAction(Action::ANTIMAGIC)) ||
         ignoresAs(BEATEN, unit.isAttacked || unit.isDestroyed) ||
         ignoresAs(LEAVING, unit.isPreparedToRemove) || ignoresAs(HARMLESS, unit.damage <= 0) ||
         ignoresAs(MEKKA, unit.name == "c_red_mekka") ||
         ignoresAs(MINOTAUR, unit.name == "c_green_minotaur") ||
         ignoresAs(RAGING, unit.skill && runtime::holds(ragingUnits, unit.name)) ||
         ignoresAs(HYPNOTIST, runtime::holds(hypnotists, unit.name)) ||
         ignoresAs(RIVAL, unit.skill && !unit.skill->isUsed && unit.skill->settings.rule == settings.rule);
}

std::vector<CardObjectUnit*> Skill::Foes() const {
  std::vector<CardObjectUnit*> foes;
  for (CardObjectUnit* unit : game.scene.units) {
    if (unit->parentCell && unit->team != owner_->team && !Ignores(*unit)) foes.push_back(unit);
  }
  return foes;
}

}  // namespace battle
