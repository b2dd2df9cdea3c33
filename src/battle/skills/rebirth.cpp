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

  // The owner's side loses no health, since the owner comes back. If a shield prevents the defeat, the next
  // one costs health as usual.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    if (owner()->isAttacked) owner()->canHitOwner = false;
    CardCell* cell = DrawCell();
    if (!cell) return;
    newCell_ = cell;
    oldCell_ = owner()->parentCell;
    oldCell_->SetElement(row.element);
    mode().AddSavedSkill(*this);
  }

  void Complete(PausedResolution resolution) override {
    if (!newCell_) return resolution.resume();
    MarkUsed();
    if (newCell_->childCard) newCell_ = DrawCell();
    if (!newCell_) return EndAndRestart(resolution);
    EffectCardDestroy(game, row.element, oldCell_->position());
    CardObjectUnit& copy =
        SendCopy(*owner(), oldCell_->position(), *newCell_, game.callback([this, resolution] {
          newCell_->childCard->alpha = 1;
          EffectCardDestroy(game, row.element, newCell_->position());
          EndAndRestart(resolution);
        }));
    copy.alpha = 0;
    lastingEffect = EffectElementBall(row.element, copy);
  }

 private:
  CardCell* DrawCell() {
    std::vector<CardCell*> cells = game.scene.unitCells;
    std::erase_if(cells, [&](const CardCell* cell) { return cell->childCard || !cell->Admits(row.element); });
    return PickRandom(game, std::move(cells), &CardCell::id);
  }

  CardCell* oldCell_ = nullptr;
  CardCell* newCell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> Reborn(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Rebirth>(owner, row);
}

}  // namespace battle
