// Units that come back on another cell when they are beaten.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/choices.h"
#include "battle/skills/created_cards.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class RebornSkill : public Skill {
 public:
  using Skill::Skill;

  // Called when the unit has lost a fight. It is reborn: it falls without costing its side health, and a copy
  // of it appears on another cell in the end step. If a shield saves the unit, it stays, and the copy appears
  // all the same.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    const bool willFall = owner()->isAttacked;  // false if a shield has saved the unit
    if (willFall) owner()->CostNoHealthWhenDestroyed();

    CardCell* cell = PickFreeCell();
    if (!cell) return;
    newCell_ = cell;
    oldCell_ = owner()->parentCell;
    oldCell_->SetElement(settings.element);  // from now on, it only admits units of this element
    CompleteInEndStep();
  }

  // Called in the end step. Lets the copy appear on the cell that was drawn when the unit was beaten.
  void Complete(PausedResolution resolution) override {
    if (!newCell_) return resolution.continueWithNextSkill();  // not beaten yet, or no cell was free
    MarkUsed();
    const bool isCellTaken = newCell_->childCard != nullptr;  // by another unit, in the meantime
    if (isCellTaken) newCell_ = PickFreeCell();
    if (!newCell_) return EndSkillAndResolveBoardAgain(resolution);
    SendInvisibleCopy(resolution);
  }

 private:
  // The copy flies as a ball of its element, and becomes visible when it arrives.
  void SendInvisibleCopy(const PausedResolution& resolution) {
    const auto onArrival = [this, resolution] {
      CardObject* copy = newCell_->childCard;
      copy->alpha = 1;
      EffectCardDestroy(game, settings.element, newCell_->position());  // the ball bursts
      EndSkillAndResolveBoardAgain(resolution);
    };
    EffectCardDestroy(game, settings.element, oldCell_->position());  // the unit bursts
    CardObjectUnit& copy = SendCopy(*owner(), oldCell_->position(), *newCell_, game.callback(onArrival));
    copy.alpha = 0;
    lastingEffect = EffectElementBall(settings.element, copy);
  }

  // Draws a free cell of the whole board that admits the skill's element. Returns null if there is none.
  CardCell* PickFreeCell() {
    std::vector<CardCell*> freeCells;
    for (CardCell* cell : game.scene.unitCells) {
      if (isFreeFor(*cell, settings.element)) freeCells.push_back(cell);
    }
    return PickRandomCell(game, std::move(freeCells));
  }

  CardCell* oldCell_ = nullptr;
  CardCell* newCell_ = nullptr;
};

}  // namespace

SkillPtr Reborn(CardObjectUnit& owner, const SkillRow& row) { return create<RebornSkill>(owner, row); }

}  // namespace battle
