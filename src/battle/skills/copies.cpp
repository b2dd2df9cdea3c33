// Units that copy themselves. The copies have no skill.
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"
#include "runtime/lists.h"

namespace battle {

namespace {

class CopyNearby : public Skill {
 public:
  using Skill::Skill;

  // Sends a copy of the unit to a free cell nearby. Some cells only admit units of one element.
  void Use(PausedResolution resolution) override {
    const CardCell& home = *owner()->parentCell;
    const CardCell* centre = ChooseCentre(home);  // the copy goes to a free cell around this one
    if (!centre) return resolution.continueWithNextSkill();
    CardCell* cell = PickFreeCellNear(*centre, settings.element);
    if (!cell) return resolution.continueWithNextSkill();
    MarkUsed();
    SendCopy(*owner(), home.position(), *cell,
             game.callback([this, resolution] { EndSkillAndResolveBoardAgain(resolution); }));
  }

 private:
  // Returns the owner's own cell or that of a spell, or null if there will be no copy.
  virtual const CardCell* ChooseCentre(const CardCell& home) = 0;
};

class CopyNextToSpellSkill : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  const CardCell* ChooseCentre(const CardCell& home) override {
    std::vector<CardObjectSpell*> spells = home.debuffCards;
    std::erase_if(spells, [&](const auto* spell) { return spell->cardInfo->element != settings.element; });
    const CardObjectSpell* spell = PickRandomCard(game, spells);
    return spell ? spell->parentCell : nullptr;
  }
};

class CopyNextToUnitSkill : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  const CardCell* ChooseCentre(const CardCell& home) override {
    const bool hasNeighbour = home.influencedByPlayer || home.influencedByEnemy;
    return hasNeighbour ? &home : nullptr;  // a unit without neighbours isn't copied
  }
};

class SplittingSkill : public Skill {
 public:
  using Skill::Skill;

  // When the unit is beaten, copies of it appear on cells nearby. Their cells are chosen now, the copies
  // follow in the end step. By the rules, there are four draws, and those of a cell that was drawn before or
  // doesn't admit the unit are lost.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    ownersCell_ = owner()->parentCell;
    cellsForCopies_.clear();
    for (int draw = 0; draw < 4; ++draw) {
      CardCell* cell = PickRandomCell(game, FreeCellsNear(*ownersCell_, game.scene.unitCells));
      if (cell && cell->Admits(settings.element)) runtime::addOnce(cellsForCopies_, cell);
    }
    if (!cellsForCopies_.empty()) CompleteInEndStep();
  }
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::falls;
  }
  // Sends copies of the beaten unit to the cells that OwnerTakeDamage has drawn.
  void Complete(PausedResolution resolution) override {
    if (cellsForCopies_.empty()) return resolution.continueWithNextSkill();
    MarkUsed();
    // The board may have changed since the cells were drawn.
    std::erase_if(cellsForCopies_, [&](CardCell* cell) { return !isFreeFor(*cell, settings.element); });
    if (cellsForCopies_.empty()) return EndSkillAndResolveBoardAgain(resolution);

    // If there are too many cells, those with the highest ids are used.
    const std::size_t mostCopies = settings.amount;
    std::ranges::sort(cellsForCopies_, std::greater(), &CardCell::id);
    cellsForCopies_.resize(std::min(cellsForCopies_.size(), mostCopies));
    copiesInFlight_ = cellsForCopies_.size();
    const auto onArrival = [this, resolution] {
      --copiesInFlight_;
      if (copiesInFlight_ == 0) EndSkillAndResolveBoardAgain(resolution);
    };
    for (CardCell* cell : cellsForCopies_) {
      SendCopy(*owner(), ownersCell_->position(), *cell, game.callback(onArrival));
    }
  }

 private:
  const CardCell* ownersCell_ = nullptr;
  std::vector<CardCell*> cellsForCopies_;
  std::size_t copiesInFlight_ = 0;
};

class CopierOntoBeaten : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    ownersCell_ = owner()->parentCell;  // where the copy will start, even if the owner falls
    resolution.continueWithNextSkill();
  }
  // When the unit has beaten another one, a copy of it takes the other's cell in the end step.
  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    if (Ignores(target) || !targetCell->Admits(settings.element)) return;
    beatenUnitsCell_ = targetCell;
    MarkUsed();
    CompleteInEndStep();
  }
  void Complete(PausedResolution resolution) override {
    if (!beatenUnitsCell_) return resolution.continueWithNextSkill();
    if (!isFreeFor(*beatenUnitsCell_, settings.element)) return EndSkillAndResolveBoardAgain(resolution);
    SendCopy(*owner(), ownersCell_->position(), *beatenUnitsCell_,
             game.callback([this, resolution] { EndSkillAndResolveBoardAgain(resolution); }));
  }

 private:
  const CardCell* ownersCell_ = nullptr;
  CardCell* beatenUnitsCell_ = nullptr;
};

}  // namespace

SkillPtr CopyNextToSpell(CardObjectUnit& owner, const SkillRow& row) {
  return create<CopyNextToSpellSkill>(owner, row);
}

SkillPtr CopyNextToUnit(CardObjectUnit& owner, const SkillRow& row) {
  return create<CopyNextToUnitSkill>(owner, row);
}

SkillPtr SplitInTwo(CardObjectUnit& owner, const SkillRow& row) { return create<SplittingSkill>(owner, row); }

SkillPtr CopyOntoBeaten(CardObjectUnit& owner, const SkillRow& row) {
  return create<CopierOntoBeaten>(owner, row);
}

}  // namespace battle
