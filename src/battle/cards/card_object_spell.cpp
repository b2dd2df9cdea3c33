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
  if (targetMark_) return;  // the card has only changed layers
  targetMark_ = &make<runtime::Image>(texture("curse_glow")).center();
  targetMark_->setScale(2);
  targetMark_->visible = false;
}

void CardObjectSpell::CreateParams() {
  if (!customParameter) return CardObject::CreateParams();
  params[0] = *customParameter;
  face->showValues(params);
}

void CardObjectSpell::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  if (!targetCell || targetCell->isForUnits() || targetCell->childCard) return;
  game.mode->isSupportUsed = true;                // only units can be played in the next phase
  MoveToLayer(*game.scene.unitsContainer, play);  // the layer of all played cards, including spells
  TakeCell(*targetCell);
  SetDestination(targetCell->x, targetCell->y, Movement::steady, [this, play] { SetupInCell(play); });
}

void CardObjectSpell::SetupInCell(const CardPlay& play) {
  // A spell in a cell has a glass below its values, in place of the frame.
  face->frame.visible = false;
  auto glass = std::make_shared<runtime::Image>(texture("card_spells_cell_glass"));
  glass->center();
  face->addChildAt(glass, face->childIndex(face->values));
  // Moves the values to the edge of the glass. Further out, they would cover the corners of neighbouring
  // units.
  constexpr double rim = 114;
  for (const auto& badge : face->values.children()) badge->y = std::copysign(rim, badge->y);

  EffectSpellSetup(*this, position());  // starts an animation
  if (play.calcImmidiatly) game.mode->StartCalcs();
  if (play.useCallback) play.useCallback();
}

void CardObjectSpell::UpdateState(Done debuffCallback) {
  std::vector<CardObjectUnit*> unitsToDebuff;
  for (CardObjectUnit* unit : game.scene.units) {
    if (canDebuff(*unit)) unitsToDebuff.push_back(unit);
  }
  DebuffNext(std::move(unitsToDebuff), std::move(debuffCallback));
}

bool CardObjectSpell::canDebuff(const CardObjectUnit& unit) const {
  if (!parentCell || !unit.parentCell || unit.isImmune) return false;
  if (unit.cardInfo->element == cardInfo->element) return false;
  for (const char* protection : {Action::ANTIMAGIC, Action::FROZEN, Action::GHOST}) {
    if (unit.HasAction(protection)) return false;
  }
  if (runtime::holds(debuffedUnits, &unit) || runtime::holds(immuneToDebuffUnits, &unit)) return false;
  return withinReach(*unit.parentCell, *parentCell);
}

// Weakens the first of the units, then the others one after another.
void CardObjectSpell::DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback) {
  if (units.empty() || isDestroyed) return debuffCallback();
  CardObjectUnit* unit = runtime::takeFirst(units);
  debuffedUnits.push_back(unit);
  const Done debuffOthers = game.callback(
      [this, others = std::move(units), debuffCallback] { DebuffNext(others, debuffCallback); });
  const int power = params[0];
  unit->Debuff(power, cardInfo->element, debuffOthers);
}

void CardObjectSpell::Removed() {
  if (isReplacing) return;  // the card is only changing layers
  const auto weakenedUnits = std::exchange(debuffedUnits, {});
  const int power = params[0];
  for (CardObjectUnit* unit : weakenedUnits) unit->RemoveDebuff(power, cardInfo->element);
  immuneToDebuffUnits.clear();
  targetMark_ = nullptr;
  CardObject::Removed();
}

void CardObjectSpell::SpecialSelectorTarget(bool show, int allowedTeam) {
  const bool isAllowed = allowedTeam == team || allowedTeam < 0;  // -1 allows both teams
  if (targetMark_) targetMark_->visible = show && isAllowed;
}

void CardObjectSpell::Update(double seconds) {
  CardObject::Update(seconds);
  if (targetMark_ && targetMark_->visible) targetMark_->rotation += seconds;
}

}  // namespace battle
