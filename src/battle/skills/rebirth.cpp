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

  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    const bool isSavedByShield = !owner()->isAttacked;  // then it stays, but its copy still appears
    if (!isSavedByShield) owner()->CostNoHealthWhenDestroyed();
    CardCell* cell = PickCell();
    if (!cell) return;
    newCell_ = cell;
    oldCell_ = owner()->parentCell;
    oldCell_->SetElement(row.element);  // what the owner leaves behind
    ScheduleCompletion();
  }

  void Complete(PausedResolution resolution) override {
    if (!newCell_) return resolution.continueWithNextSkill();
    MarkUsed();
    if (newCell_->childCard) newCell_ = PickCell();  // another unit has taken the cell in the meantime
    if (!newCell_) return EndAndResolveFromStart(resolution);

    // The copy flies as a ball of its element, and becomes visible when it arrives.
    const auto onArrival = [this, resolution] {
      CardObject* copy = newCell_->childCard;
      copy->alpha = 1;
      EffectCardDestroy(game, row.element, newCell_->position());
      EndAndResolveFromStart(resolution);
    };
    EffectCardDestroy(game, row.element, oldCell_->position());
    CardObjectUnit& copy = SendCopy(*owner(), oldCell_->position(), *newCell_, game.callback(onArrival));
    copy.alpha = 0;
    lastingEffect = EffectElementBall(row.element, copy);
  }

 private:
  CardCell* PickCell() {
    std::vector<CardCell*> cells = game.scene.unitCells;
    const auto isUnsuitable = [&](const CardCell* cell) {
      return cell->childCard || !cell->Admits(row.element);
    };
    std::erase_if(cells, isUnsuitable);
    return PickRandomCell(game, std::move(cells));
  }

  CardCell* oldCell_ = nullptr;
  CardCell* newCell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> Reborn(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Rebirth>(owner, row);
}

}  // namespace battle
