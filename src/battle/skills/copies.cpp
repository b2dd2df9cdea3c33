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

  void Use(PausedResolution resolution) override {
    const CardCell& home = *owner()->parentCell;
    const CardCell* centre = ChooseCentre(home);  // the copy goes to a free cell around this one
    if (!centre) return resolution.continueWithNextSkill();
    CardCell* cell = PickRandomCell(game, FreeCellsNear(*centre, game.scene.unitCells, row.element));
    if (!cell) return resolution.continueWithNextSkill();
    MarkUsed();
    SendCopy(*owner(), home.position(), *cell,
             game.callback([this, resolution] { EndAndResolveFromStart(resolution); }));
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
    const auto hasOtherElement = [&](const auto* spell) { return spell->cardInfo->element != row.element; };
    std::erase_if(spells, hasOtherElement);
    const CardObjectSpell* spell = PickRandomSortedBy(game, spells, &CardObject::parentCellID);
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

  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    ownersCell_ = owner()->parentCell;
    drawnCells_.clear();
    // Draws of a repeated cell, or of one with another element, are lost.
    for (int draw = 0; draw < 4; ++draw) {
      CardCell* cell = PickRandomCell(game, FreeCellsNear(*ownersCell_, game.scene.unitCells));
      if (cell && cell->Admits(row.element)) runtime::addOnce(drawnCells_, cell);
    }
    if (!drawnCells_.empty()) ScheduleCompletion();
  }
  Fate OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::falls;
  }
  void Complete(PausedResolution resolution) override {
    if (drawnCells_.empty()) return resolution.continueWithNextSkill();
    MarkUsed();
    // The board may have changed since the cells were drawn.
    const auto isUnsuitable = [&](const CardCell* cell) {
      return cell->childCard || !cell->Admits(row.element);
    };
    std::erase_if(drawnCells_, isUnsuitable);
    if (drawnCells_.empty()) return EndAndResolveFromStart(resolution);

    // If there are too many cells, those with the highest ids are used.
    const std::size_t mostCopies = row.amount;
    std::ranges::sort(drawnCells_, std::greater(), &CardCell::id);
    drawnCells_.resize(std::min(drawnCells_.size(), mostCopies));
    copiesInFlight_ = drawnCells_.size();
    const auto onArrival = [this, resolution] {
      --copiesInFlight_;
      if (copiesInFlight_ == 0) EndAndResolveFromStart(resolution);
    };
    for (CardCell* cell : drawnCells_) {
      SendCopy(*owner(), ownersCell_->position(), *cell, game.callback(onArrival));
    }
  }

 private:
  const CardCell* ownersCell_ = nullptr;
  std::vector<CardCell*> drawnCells_;
  std::size_t copiesInFlight_ = 0;
};

class CopierOntoBeaten : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    ownersCell_ = owner()->parentCell;  // where the copy will start, even if the owner falls
    resolution.continueWithNextSkill();
  }
  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    if (Ignores(target) || !targetCell->Admits(row.element)) return;
    beatenUnitsCell_ = targetCell;
    MarkUsed();
    ScheduleCompletion();
  }
  void Complete(PausedResolution resolution) override {
    if (!beatenUnitsCell_) return resolution.continueWithNextSkill();
    const bool isSuitable = !beatenUnitsCell_->childCard && beatenUnitsCell_->Admits(row.element);
    if (!isSuitable) return EndAndResolveFromStart(resolution);
    SendCopy(*owner(), ownersCell_->position(), *beatenUnitsCell_,
             game.callback([this, resolution] { EndAndResolveFromStart(resolution); }));
  }

 private:
  const CardCell* ownersCell_ = nullptr;
  CardCell* beatenUnitsCell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> CopyNextToSpell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<CopyNextToSpellSkill>(owner, row);
}

std::unique_ptr<Skill> CopyNextToUnit(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<CopyNextToUnitSkill>(owner, row);
}

std::unique_ptr<Skill> SplitInTwo(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<SplittingSkill>(owner, row);
}

std::unique_ptr<Skill> CopyOntoBeaten(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<CopierOntoBeaten>(owner, row);
}

}  // namespace battle
