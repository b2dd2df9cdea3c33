#include "battle/cards/card_object_weapon.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

CardObjectWeapon::CardObjectWeapon(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}

void CardObjectWeapon::Use(CardCell* targetCell, const CardPlay& play) {
  CardObject::Use(targetCell, play);
  if (!targetCell) return;
  game.mode->isSupportUsed = true;  // only units can be played in the next phase
  MoveToLayer(*game.scene.unitsContainer, play);
  SetDestination(targetCell->x, targetCell->y, Movement::steady, [this, targetCell, play] {
    if (auto* unit = dynamic_cast<CardObjectUnit*>(targetCell->childCard)) {
      const int power = params[0];  // weapons have only this value
      unit->EquipWeapon(*cardInfo, power);
    } else {
      game.mode->StartCalcs();  // the unit was removed while the weapon was flying
    }
    game.scene.Remove(this);
    if (play.useCallback) play.useCallback();
  });
}

}  // namespace battle
