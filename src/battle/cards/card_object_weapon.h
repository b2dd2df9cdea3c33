// A weapon flies to a unit of its own side and element, and raises the unit's corners.
#pragma once

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectWeapon : public CardObject {
 public:
  CardObjectWeapon(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);
  void Use(CardCell* targetCell, const CardPlay& play = {}) override;

 private:
  void ArmUnit(const CardCell& cell);
};

}  // namespace battle
