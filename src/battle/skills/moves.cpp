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
  void SetOff(CardObjectUnit& unit, CardCell& cell, const PausedResolution& resolution) {
    if (!isUsed) MarkUsed();
    ++moving_;
    unit.RemoveAllAssists();
    unit.RemoveAllDebuffs();
    Glide(unit, cell, game.callback([this, resolution] {
      if (--moving_ == 0) EndAndRestart(resolution);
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
  void Complete(PausedResolution resolution) override {
    for (CardCell* cell : std::exchange(beaten_, {})) {
      if (cell->childCard || !cell->Admits(row.element) || owner()->isPreparedToRemove) continue;
      return SetOff(*owner(), *cell, resolution);
    }
    resolution.resume();
  }

 private:
  std::vector<CardCell*> beaten_;  // cells of the units that it has beaten; some may still be occupied
};

class Evasion : public Move {
 public:
  using Move::Move;

  // Draws a free cell for each threat, and moves to the last one drawn.
  void Use(PausedResolution resolution) override {
    CardCell* cell = nullptr;
    for (int direction = 0; direction < 4; ++direction) {
      if (!Threat(direction)) continue;
      cell =
          PickRandom(game, FreeCells(game.scene.unitCells, *owner()->parentCell, row.element), &CardCell::id);
    }
    cell ? SetOff(*owner(), *cell, resolution) : resolution.resume();
  }
};

class MoveOfFoe : public Move {
 public:
  using Move::Move;

  void Use(PausedResolution resolution) override {
    std::vector<CardObjectUnit*> foes;
    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* foe = Threat(direction);
      if (foe && !Ignores(*foe)) foes.push_back(foe);
    }
    CardObjectUnit* foe = PickRandom(game, std::move(foes), &CardObject::parentCellID);
    foe ? Act(*foe, resolution) : resolution.resume();
  }

 private:
  virtual void Act(CardObjectUnit& foe, const PausedResolution& resolution) = 0;
};

class Push : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void Act(CardObjectUnit& foe, const PausedResolution& resolution) override {
    CardCell* cell =
        PickRandom(game, FreeCells(game.scene.unitCells, *foe.parentCell, row.element), &CardCell::id);
    cell ? SetOff(foe, *cell, resolution) : resolution.resume();
  }
};

class Swap : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void Act(CardObjectUnit& foe, const PausedResolution& resolution) override {
    CardCell &home = *owner()->parentCell, &cell = *foe.parentCell;
    SetOff(foe, home, resolution);
    SetOff(*owner(), cell, resolution);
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
