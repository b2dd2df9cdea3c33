// A weapon flies to a unit of its own side and element, and raises the unit's corners.
#pragma once

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectWeapon : public CardObject {
 public:
  using CardObject::CardObject;
  void Use(CardCell* targetCell, const CardPlay& play = {}) override;

 private:
  void ArmUnit(const CardCell& cell);
};

}  // namespace battle
