#include "battle/cards/card_object_spell.h"

#include <cmath>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "runtime/lists.h"

namespace battle {

CardObjectSpell::CardObjectSpell(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}

void CardObjectSpell::Added() {
  CardObject::Added();
  if (target_) return;
  target_ = &make<runtime::Image>(texture("curse_glow")).center();
  target_->setScale(2);
  target_->visible = false;
}

void CardObjectSpell::CreateParams() {
  if (!customParameter) return CardObject::CreateParams();
  params[0] = *customParameter;
  face->showValues(params);
}

void CardObjectSpell::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  if (!targetCell || targetCell->type != 1 || targetCell->childCard) return;
  game.mode->isSupportUsed = true;
  MoveToLayer(*game.scene.unitsContainer, play);
  TakeCell(*targetCell);
  SetDestination(targetCell->x, targetCell->y, Movement::steady, [this, play] { SetupInCell(play); });
}

void CardObjectSpell::SetupInCell(const CardPlay& play) {
  face->frame.visible = false;
  auto glass = std::make_shared<runtime::Image>(texture("card_spells_cell_glass"));
  glass->center();
  face->addChildAt(glass, face->childIndex(face->values));
  // Moves the values to the edge of the glass. Further out, they would cover the corners of neighbouring
  // units.
  constexpr double rim = 114;
  for (const auto& badge : face->values.children()) badge->y = std::copysign(rim, badge->y);
  EffectSpellSetup(*this, position());
  if (play.calcImmidiatly) game.mode->StartCalcs();
  if (play.useCallback) play.useCallback();
}

void CardObjectSpell::UpdateState(Done debuffCallback) {
  std::vector<CardObjectUnit*> reached;
  for (CardObjectUnit* unit : game.scene.units) {
    if (!parentCell || !unit->parentCell || unit->isImmune || unit->cardInfo->element == cardInfo->element)
      continue;
    if (unit->HasAction(Action::ANTIMAGIC) || unit->HasAction(Action::FROZEN) ||
        unit->HasAction(Action::GHOST)) {
      continue;
    }
    if (runtime::holds(debuffedUnits, unit) || runtime::holds(immuneToDebuffUnits, unit)) continue;
    if (withinReach(*unit->parentCell, *parentCell)) reached.push_back(unit);
  }
  DebuffNext(std::move(reached), std::move(debuffCallback));
}

void CardObjectSpell::DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback) {
  if (units.empty() || isDestroyed) return debuffCallback();
  CardObjectUnit* unit = runtime::takeFirst(units);
  debuffedUnits.push_back(unit);
  unit->Debuff(params[0], cardInfo->element, game.callback([this, units = std::move(units), debuffCallback] {
    DebuffNext(units, debuffCallback);
  }));
}

void CardObjectSpell::Removed() {
  if (isReplacing) return;
  for (CardObjectUnit* unit : std::exchange(debuffedUnits, {}))
    unit->RemoveDebuff(params[0], cardInfo->element);
  immuneToDebuffUnits.clear();
  target_ = nullptr;
  CardObject::Removed();
}

void CardObjectSpell::SpecialSelectorTarget(bool show, int allowedTeam) {
  if (target_) target_->visible = show && (allowedTeam < 0 || allowedTeam == team);
}

void CardObjectSpell::Update(double seconds) {
  CardObject::Update(seconds);
  if (target_ && target_->visible) target_->rotation += seconds;
}

}  // namespace battle
