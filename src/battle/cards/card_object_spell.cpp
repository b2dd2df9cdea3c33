#include "battle/cards/card_object_spell.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "runtime/lists.h"

namespace battle {

void CardObjectSpell::Entered() {
  CardObject::Entered();
  AddSpecialTargetMark(*this);
}

// Called whenever the spell is added to the board.
void CardObjectSpell::Register() {
  CardObject::Register();
  if (callSupportPhase) game.mode->isSupportUsed = true;  // only units can be played in the next phase
  runtime::addOnce(game.scene.spells, this);
}

void CardObjectSpell::Unregister() {
  CardObject::Unregister();
  std::erase(game.scene.spells, this);
}

// Called when the card's face has been created. Shows the spell's power.
void CardObjectSpell::CreateParams() {
  const bool isCreatedBySkill = customParameter.has_value();
  if (!isCreatedBySkill) return CardObject::CreateParams();  // the power of the card, with upgrades
  params[0] = *customParameter;
  face->showValues(params);
}

// Plays the card: moves it from the hand to a free support cell.
void CardObjectSpell::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  const bool isFreeSupportCell = targetCell && !targetCell->isForUnits() && !targetCell->childCard;
  if (!isFreeSupportCell) return;

  MoveToLayer(*game.scene.unitsContainer, play);  // the layer of all played cards, including spells
  TakeCell(*targetCell);
  SetDestination(targetCell->x, targetCell->y, Movement::steady, [this, play] { SetupInCell(play); });
}

void CardObjectSpell::SetupInCell(const CardPlay& play) {
  ReplaceFrameByGlass();
  EffectSpellSetup(*this, position());  // starts an animation
  // Spells take effect when the board is resolved. `calcImmidiatly` is false if this shouldn't happen now,
  // for example because the board is being resolved already, and a skill has created the spell.
  if (play.calcImmidiatly) game.mode->StartCalcs();
  if (play.useCallback) play.useCallback();  // set if the caller waits for the arrival
}

// In a cell, the spell's values are on a glass.
void CardObjectSpell::ReplaceFrameByGlass() {
  face->frame().visible = false;
  auto glass = std::make_shared<runtime::Image>(texture("card_spells_cell_glass"));
  glass->center();
  const int indexOfValues = face->childIndex(face->values());
  face->addChildAt(glass, indexOfValues);

  // Moves the values to the edge of the glass. Further out, they would cover the corners of neighbouring
  // units.
  constexpr double edge = 114;  // distance from the card's centre
  for (const auto& value : face->values().children()) {
    const bool isAboveCentre = value->y < 0;
    value->y = isAboveCentre ? -edge : edge;
  }
}

void CardObjectSpell::UpdateState(Done debuffCallback) {
  std::vector<CardObjectUnit*> unitsToDebuff;
  for (CardObjectUnit* unit : game.scene.units) {
    if (canDebuff(*unit)) unitsToDebuff.push_back(unit);
  }
  DebuffNext(std::move(unitsToDebuff), std::move(debuffCallback));
}

// Returns whether the unit is within reach, isn't protected, and isn't weakened by this spell yet.
bool CardObjectSpell::canDebuff(const CardObjectUnit& unit) const {
  const bool areBothOnBoard = parentCell && unit.parentCell;
  if (!areBothOnBoard || unit.isImmune) return false;
  if (unit.cardInfo->element == cardInfo->element) return false;
  for (const char* protection : {Action::ANTIMAGIC, Action::FROZEN, Action::GHOST}) {
    if (unit.HasAction(protection)) return false;
  }

  const bool isWeakenedAlready = runtime::holds(debuffedUnits, &unit);
  const bool ignoresThisSpell = runtime::holds(immuneToDebuffUnits, &unit);  // by its skill
  if (isWeakenedAlready || ignoresThisSpell) return false;
  return withinReach(*unit.parentCell, *parentCell);
}

// Weakens the first of the units, then the others one after another. At the end, calls `debuffCallback`.
void CardObjectSpell::DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback) {
  if (units.empty() || isDestroyed) return debuffCallback();
  CardObjectUnit* unit = runtime::takeFirst(units);
  debuffedUnits.push_back(unit);
  const auto debuffOthers = [this, others = std::move(units), debuffCallback] {
    DebuffNext(others, debuffCallback);
  };
  const int power = params[0];
  unit->debuffs.Debuff(power, cardInfo->element, game.callback(debuffOthers));
}

// Called when the spell has been removed from a hand or from the board. The units that it has weakened
// recover.
void CardObjectSpell::Removed() {
  const auto weakenedUnits = std::exchange(debuffedUnits, {});
  const int power = params[0];
  for (CardObjectUnit* unit : weakenedUnits) unit->debuffs.RemoveDebuff(power, cardInfo->element);
  immuneToDebuffUnits.clear();
  CardObject::Removed();
}

}  // namespace battle
