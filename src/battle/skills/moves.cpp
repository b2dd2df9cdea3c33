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
  void SendTo(CardObjectUnit& unit, CardCell& cell, const PausedResolution& resolution) {
    if (!isUsed) MarkUsed();
    ++unitsMoving_;
    unit.RemoveAllAssists();
    unit.RemoveAllDebuffs();
    const auto onArrival = [this, resolution] {
      --unitsMoving_;
      if (unitsMoving_ == 0) EndSkillAndResolveBoardAgain(resolution);
    };
    Glide(unit, cell, game.callback(onArrival));
  }
  // Returns the opponent's unit in this direction if it would win, otherwise null. A unit that is about to
  // leave the board ignores threats.
  CardObjectUnit* Threat(int direction) const {
    const bool isWeaker = FoesCorner(direction) > owner()->params[direction];
    return isWeaker && !owner()->isPreparedToRemove ? Foe(direction) : nullptr;
  }

 private:
  int unitsMoving_ = 0;
};

class Advance : public Move {
 public:
  using Move::Move;

  void OwnerHit(CardObjectUnit& target, CardCell* targetCell) override {
    if (target.isAttacked) cellsOfBeaten_.push_back(targetCell);
  }
  void Complete(PausedResolution resolution) override {
    for (CardCell* cell : std::exchange(cellsOfBeaten_, {})) {
      const bool canMoveThere = isFreeFor(*cell, settings.element) && !owner()->isPreparedToRemove;
      if (canMoveThere) return SendTo(*owner(), *cell, resolution);
    }
    resolution.continueWithNextSkill();
  }

 private:
  std::vector<CardCell*> cellsOfBeaten_;  // some may still be occupied
};

class Evasion : public Move {
 public:
  using Move::Move;

  // If a foe beside the unit would beat it, moves it to a random free cell that admits its element. One draw
  // would be enough, but replays of earlier duels need one for each such foe. The last draw counts.
  void Use(PausedResolution resolution) override {
    CardCell* cell = nullptr;
    for (int direction = 0; direction < 4; ++direction) {
      if (Threat(direction)) cell = PickFreeCellNear(*owner()->parentCell, settings.element);
    }
    if (!cell) return resolution.continueWithNextSkill();
    SendTo(*owner(), *cell, resolution);
  }
};

class MoveOfFoe : public Move {
 public:
  using Move::Move;

  // Moves one of the foes that would beat the unit.
  void Use(PausedResolution resolution) override {
    std::vector<CardObjectUnit*> threats;
    for (int direction = 0; direction < 4; ++direction) {
      CardObjectUnit* foe = Threat(direction);
      if (foe && !Ignores(*foe)) threats.push_back(foe);
    }
    CardObjectUnit* foe = PickRandomCard(game, std::move(threats));
    if (!foe) return resolution.continueWithNextSkill();
    MoveFoe(*foe, resolution);
  }

 private:
  virtual void MoveFoe(CardObjectUnit& foe, const PausedResolution& resolution) = 0;
};

class Push : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void MoveFoe(CardObjectUnit& foe, const PausedResolution& resolution) override {
    CardCell* cell = PickFreeCellNear(*foe.parentCell, settings.element);
    if (!cell) return resolution.continueWithNextSkill();
    SendTo(foe, *cell, resolution);
  }
};

class Swap : public MoveOfFoe {
 public:
  using MoveOfFoe::MoveOfFoe;

 private:
  void MoveFoe(CardObjectUnit& foe, const PausedResolution& resolution) override {
    CardCell& ownCell = *owner()->parentCell;
    CardCell& foesCell = *foe.parentCell;
    // SendTo counts the units that are moving, and continues the resolution when both have arrived.
    SendTo(foe, ownCell, resolution);
    SendTo(*owner(), foesCell, resolution);
  }
};

}  // namespace

SkillPtr MoveOntoBeaten(CardObjectUnit& owner, const SkillRow& row) { return create<Advance>(owner, row); }
SkillPtr MoveAway(CardObjectUnit& owner, const SkillRow& row) { return create<Evasion>(owner, row); }
SkillPtr PushFoe(CardObjectUnit& owner, const SkillRow& row) { return create<Push>(owner, row); }
SkillPtr SwapWithFoe(CardObjectUnit& owner, const SkillRow& row) { return create<Swap>(owner, row); }

}  // namespace battle
