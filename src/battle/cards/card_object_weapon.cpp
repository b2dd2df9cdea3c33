#include "battle/cards/card_object_weapon.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

// Plays the card: the weapon flies from the hand to the unit in `targetCell`, which takes it.
void CardObjectWeapon::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  if (!targetCell) return;
  game.mode->isSupportUsed = true;  // only units can be played in the next phase
  MoveToLayer(*game.scene.unitsContainer, play);

  const auto onArrival = [this, targetCell, play] {
    ArmUnit(*targetCell);
    game.scene.Remove(this);
    if (play.useCallback) play.useCallback();
  };
  SetDestination(targetCell->x, targetCell->y, Movement::steady, onArrival);
}

// Called when the weapon has arrived at its unit.
void CardObjectWeapon::ArmUnit(const CardCell& cell) {
  if (CardObjectUnit* unit = unitOn(&cell)) {
    const int power = params[0];  // weapons have only this value
    unit->equipment.EquipWeapon(*cardInfo, power);
  } else {
    // The unit was removed while the weapon was flying. Resolves the board, after which the battle continues.
    game.mode->StartCalcs();
  }
}

}  // namespace battle
