// Units that copy themselves. The copies have no skill.
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/choices.h"
#include "battle/skills/created_cards.h"
#include "battle/skills/rules.h"
#include "runtime/lists.h"

namespace battle {

namespace {

class CopyNearby : public Skill {
 public:
  using Skill::Skill;

  // Called before the fights, each time that the board is resolved. Sends a copy of the unit to a free cell
  // beside the unit or beside a spell, depending on the subclass. The other skills and the fights wait until
  // this one calls a function of `resolution`.
  void Use(PausedResolution resolution) override {
    const CardCell& home = *owner()->parentCell;
    const CardCell* centre = ChooseCentre(home);  // the cell of the unit or the spell
    if (!centre) return resolution.continueWithNextSkill();
    CardCell* cell = PickFreeCellNear(*centre, settings.element);
    if (!cell) return resolution.continueWithNextSkill();

    MarkUsed();
    // Not called if the battle ends before the copy arrives
    const auto onArrival = [this, resolution] { EndSkillAndResolveBoardAgain(resolution); };
    SendCopy(*owner(), home.position(), *cell, game.callback(onArrival));
  }

 private:
  // Returns the owner's own cell or that of a spell, or null if there will be no copy.
  virtual const CardCell* ChooseCentre(const CardCell& home) = 0;
};

class CopyNextToSpellSkill : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  // Returns the cell of a spell that reaches the unit and has the skill's element, or null if there is none.
  const CardCell* ChooseCentre(const CardCell& home) override {
    std::vector<CardObjectSpell*> spells;
    for (CardObjectSpell* spell : home.debuffCards) {
      if (spell->cardInfo->element == settings.element) spells.push_back(spell);
    }
    const CardObjectSpell* spell = PickRandomCard(game, std::move(spells));
    return spell ? spell->parentCell : nullptr;
  }
};

class CopyNextToUnitSkill : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  // Returns the unit's own cell, but null if the unit has no neighbours, because it isn't copied then.
  const CardCell* ChooseCentre(const CardCell& home) override {
    const bool hasNeighbour = home.influencedByPlayer || home.influencedByEnemy;
    return hasNeighbour ? &home : nullptr;
  }
};

class SplitInTwoSkill : public Skill {
 public:
  using Skill::Skill;

  // Called when the unit has lost a fight. Copies of it will appear on cells nearby. Their cells are chosen
  // now, and the copies follow in the end step, in Complete.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    ownersCell_ = owner()->parentCell;
    cellsForCopies_.clear();
    // There are four draws. By the rules, a draw is lost if it repeats a cell or if the cell doesn't admit
    // the unit.
    for (int draw = 0; draw < 4; ++draw) {
      const std::vector<CardCell*> freeCells = FreeCellsNear(*ownersCell_, game.scene.unitCells);
      CardCell* cell = PickRandomCell(game, freeCells);
      if (cell && cell->Admits(settings.element)) runtime::addOnce(cellsForCopies_, cell);
    }
    if (!cellsForCopies_.empty()) CompleteInEndStep();
  }

  // Called before a beam, a rocket or a counterstrike destroys the unit.
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::falls;
  }

  // Called in the end step. Sends copies of the beaten unit to the cells that OwnerTakeDamage has drawn.
  void Complete(PausedResolution resolution) override {
    if (cellsForCopies_.empty()) return resolution.continueWithNextSkill();
    MarkUsed();
    LimitCells();
    if (cellsForCopies_.empty()) return EndSkillAndResolveBoardAgain(resolution);

    const auto endSkill = [this, resolution] { EndSkillAndResolveBoardAgain(resolution); };
    const auto onArrival = afterAll(cellsForCopies_.size(), endSkill);
    for (CardCell* cell : cellsForCopies_) {
      SendCopy(*owner(), ownersCell_->position(), *cell, game.callback(onArrival));
    }
  }

 private:
  // Removes cells that are no longer free, and surplus ones.
  void LimitCells() {
    std::erase_if(cellsForCopies_, [&](CardCell* cell) { return !isFreeFor(*cell, settings.element); });
    // If there are too many cells, those with the highest ids are used.
    std::ranges::sort(cellsForCopies_, std::greater(), &CardCell::id);
    const std::size_t mostCopies = settings.amount;
    if (cellsForCopies_.size() > mostCopies) cellsForCopies_.resize(mostCopies);
  }

  const CardCell* ownersCell_ = nullptr;
  std::vector<CardCell*> cellsForCopies_;
};

class CopyOntoBeatenSkill : public Skill {
 public:
  using Skill::Skill;

  // Called before the fights, each time that the board is resolved.
  void Use(PausedResolution resolution) override {
    ownersCell_ = owner()->parentCell;  // where the copy will start, even if the owner falls
    resolution.continueWithNextSkill();
  }

  // Called when the skill's owner has beaten `target`. In the end step, a copy of the owner takes the
  // target's cell.
  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    // Some cells only admit units of one element.
    if (Ignores(target) || !targetCell->Admits(settings.element)) return;
    beatenUnitsCell_ = targetCell;
    MarkUsed();
    CompleteInEndStep();
  }

  // Called in the end step. Sends the copy if OwnerHit has chosen a cell for it and this cell is free now.
  void Complete(PausedResolution resolution) override {
    if (!beatenUnitsCell_) return resolution.continueWithNextSkill();
    if (!isFreeFor(*beatenUnitsCell_, settings.element)) return EndSkillAndResolveBoardAgain(resolution);
    const auto onArrival = [this, resolution] { EndSkillAndResolveBoardAgain(resolution); };
    SendCopy(*owner(), ownersCell_->position(), *beatenUnitsCell_, game.callback(onArrival));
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

SkillPtr SplitInTwo(CardObjectUnit& owner, const SkillRow& row) {
  return create<SplitInTwoSkill>(owner, row);
}

SkillPtr CopyOntoBeaten(CardObjectUnit& owner, const SkillRow& row) {
  return create<CopyOntoBeatenSkill>(owner, row);
}

}  // namespace battle
