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
    const CardCell* centre = Centre(home);
    CardCell* cell = nullptr;
    if (centre) cell = PickRandom(game, FreeCells(game.scene.unitCells, *centre, row.element), &CardCell::id);
    if (!cell) return resolution.resume();
    MarkUsed();
    SendCopy(*owner(), home.position(), *cell,
             game.callback([this, resolution] { EndAndRestart(resolution); }));
  }

 private:
  virtual const CardCell* Centre(const CardCell& home) = 0;  // the copy goes to a cell near this one
};

class SpellCopier : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  const CardCell* Centre(const CardCell& home) override {
    std::vector<CardObjectSpell*> spells = home.debuffCards;
    std::erase_if(spells, [&](const auto* spell) { return spell->cardInfo->element != row.element; });
    const CardObjectSpell* spell = PickRandom(game, spells, &CardObject::parentCellID);
    return spell ? spell->parentCell : nullptr;
  }
};

class UnitCopier : public CopyNearby {
 public:
  using CopyNearby::CopyNearby;

 private:
  const CardCell* Centre(const CardCell& home) override {
    return home.influencedByPlayer || home.influencedByEnemy ? &home : nullptr;
  }
};

class Splitter : public Skill {
 public:
  using Skill::Skill;

  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    home_ = owner()->parentCell;
    cells_.clear();
    for (int search = 0; search < 4; ++search) {
      CardCell* cell = PickRandom(game, FreeCells(game.scene.unitCells, *home_), &CardCell::id);
      if (cell && cell->Admits(row.element) && !runtime::holds(cells_, cell)) {
        cells_.push_back(cell);
      }
    }
    if (!cells_.empty()) mode().AddSavedSkill(*this);
  }
  bool OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);
    return false;
  }
  void Complete(PausedResolution resolution) override {
    if (cells_.empty()) return resolution.resume();
    MarkUsed();
    std::erase_if(cells_,
                  [&](const CardCell* cell) { return cell->childCard || !cell->Admits(row.element); });
    if (cells_.empty()) return EndAndRestart(resolution);
    std::ranges::sort(cells_, std::greater(), &CardCell::id);
    cells_.resize(std::min<std::size_t>(cells_.size(), row.amount));
    flying_ = cells_.size();
    for (CardCell* cell : cells_) {
      SendCopy(*owner(), home_->position(), *cell, game.callback([this, resolution] {
        if (--flying_ == 0) EndAndRestart(resolution);
      }));
    }
  }

 private:
  const CardCell* home_ = nullptr;
  std::vector<CardCell*> cells_;
  std::size_t flying_ = 0;
};

class Usurper : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    home_ = owner()->parentCell;
    resolution.resume();
  }
  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    if (Ignores(target) || !targetCell->Admits(row.element)) return;
    cell_ = targetCell;
    MarkUsed();
    mode().AddSavedSkill(*this);
  }
  void Complete(PausedResolution resolution) override {
    if (!cell_) return resolution.resume();
    if (cell_->childCard || !cell_->Admits(row.element)) return EndAndRestart(resolution);
    SendCopy(*owner(), home_->position(), *cell_,
             game.callback([this, resolution] { EndAndRestart(resolution); }));
  }

 private:
  const CardCell* home_ = nullptr;
  CardCell* cell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> CopyNextToSpell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<SpellCopier>(owner, row);
}

std::unique_ptr<Skill> CopyNextToUnit(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<UnitCopier>(owner, row);
}

std::unique_ptr<Skill> SplitInTwo(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Splitter>(owner, row);
}

std::unique_ptr<Skill> CopyOntoBeaten(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Usurper>(owner, row);
}

}  // namespace battle
