// Skills that move the unit or a foe to another cell. Each works only once.
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Move : public Skill {
 public:
  using Skill::Skill;

 protected:
  // Moves a unit to a cell. The skill finishes when all units that it has moved have arrived.
  void SetOff(CardObjectUnit& unit, CardCell& cell, const Hold& hold) {
    if (!isUsed) Spend();
    ++moving_;
    unit.RemoveAllAssists();
    unit.RemoveAllDebuffs();
    Glide(unit, cell, game.done([this, hold] {
      if (--moving_ == 0) Finish(hold);
    }));
  }
  // Returns the opponent's unit in this direction if it would win, otherwise null. A unit that is about to
  // leave the board ignores threats.
  CardObjectUnit* Threat(int direction) const {
    const bool isWeaker = FacingCorner(direction) > owner()->params[direction];
    return isWeaker && !owner()->isPreparedToRemove ? Foe(direction) : nullptr;
  }

 private:
  int moving_ = 0;
};

class Advance : public Move {
 public:
  using Move::Move;

  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    if (target.isAttacked) beaten_.push_back(targetCell);
  }
  void Complete(Hold hold) override {
    for (CardCell* cell : std::exchange(beaten_, {})) {
      if (cell->childCard || !cell->Admits(row.element) || owner()->isPreparedToRemove) continue;
      return SetOff(*owner(), *cell, hold);
    }
    hold.goOn();
  }

 private:
  std::vector<CardCell*> beaten_;  // cells of the units that it has beaten; some may still be occupied
};

class Evasion : public Move {
 public:
  using Move::Move;

  // Draws a free cell for each threat, and moves to the last one drawn.
  void Use(Hold hold) override {
    CardCell* cell = nullptr;
    for (int direction = 0; direction < 4; ++direction) {
      if (!Threat(direction)) continue;
      cell = Pick(game, FreeCells(game.scene.unitCells, *owner()->parentCell, row.element), &CardCell::id);
    }
    cell ? SetOff(*owner(), *cell, hold) : hold.goOn();
  }
};

class MoveOfFoe : public Move {
 public:
  using Move::Move;

  void Use(Hold hold) override {
    std::vector<CardObjectUnit*> foes;
    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* foe = Threat(direction);
      if (foe && !PassesOver(*foe)) foes.push_back(foe);
    }
    CardObjectUnit* foe = Pick(game, std::move(foes), &CardObject::parentCellID);
    foe ? Act(*foe, hold) : hold.goOn();
  }

 private:
  virtual void Act(CardObjectUnit& foe, const Hold& hold) = 0;
};

class Push : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void Act(CardObjectUnit& foe, const Hold& hold) override {
    CardCell* cell = Pick(game, FreeCells(game.scene.unitCells, *foe.parentCell, row.element), &CardCell::id);
    cell ? SetOff(foe, *cell, hold) : hold.goOn();
  }
};

class Swap : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void Act(CardObjectUnit& foe, const Hold& hold) override {
    CardCell &home = *owner()->parentCell, &cell = *foe.parentCell;
    SetOff(foe, home, hold);
    SetOff(*owner(), cell, hold);
  }
};

}  // namespace

std::unique_ptr<Skill> MoveOntoBeaten(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Advance>(owner, row);
}

std::unique_ptr<Skill> MoveAway(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Evasion>(owner, row);
}

std::unique_ptr<Skill> PushFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Push>(owner, row);
}

std::unique_ptr<Skill> SwapWithFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Swap>(owner, row);
}

}  // namespace battle
