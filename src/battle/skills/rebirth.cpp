// Units that come back on another cell when they are beaten.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Rebirth : public Skill {
 public:
  using Skill::Skill;

  // A beaten unit is reborn: it falls without costing its side health, and a copy of it appears on another
  // cell in the end step. If a shield saves the unit, it stays, and the copy appears all the same.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    const bool willFall = owner()->isAttacked;  // false if a shield has saved the unit
    if (willFall) owner()->CostNoHealthWhenDestroyed();
    CardCell* cell = PickCell();
    if (!cell) return;
    newCell_ = cell;
    oldCell_ = owner()->parentCell;
    oldCell_->SetElement(settings.element);  // from now on, it only admits units of this element
    CompleteInEndStep();
  }

  // Lets the copy appear on the cell that was drawn when the unit was beaten.
  void Complete(PausedResolution resolution) override {
    if (!newCell_) return resolution.continueWithNextSkill();  // not beaten yet, or no cell was free
    MarkUsed();
    if (newCell_->childCard) newCell_ = PickCell();  // another unit has taken the cell in the meantime
    if (!newCell_) return EndSkillAndResolveBoardAgain(resolution);

    // The copy flies as a ball of its element, and becomes visible when it arrives.
    const auto onArrival = [this, resolution] {
      CardObject* copy = newCell_->childCard;
      copy->alpha = 1;
      EffectCardDestroy(game, settings.element, newCell_->position());
      EndSkillAndResolveBoardAgain(resolution);
    };
    EffectCardDestroy(game, settings.element, oldCell_->position());
    CardObjectUnit& copy = SendCopy(*owner(), oldCell_->position(), *newCell_, game.callback(onArrival));
    copy.alpha = 0;
    lastingEffect = EffectElementBall(settings.element, copy);
  }

 private:
  CardCell* PickCell() {
    std::vector<CardCell*> cells = game.scene.unitCells;
    std::erase_if(cells, [&](const CardCell* cell) { return !isFreeFor(*cell, settings.element); });
    return PickRandomCell(game, std::move(cells));
  }

  CardCell* oldCell_ = nullptr;
  CardCell* newCell_ = nullptr;
};

}  // namespace

SkillPtr Reborn(CardObjectUnit& owner, const SkillRow& row) { return create<Rebirth>(owner, row); }

}  // namespace battle
