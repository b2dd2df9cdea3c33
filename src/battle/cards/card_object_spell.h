// A spell in a support cell weakens the units around it that aren't of its element.
#pragma once

#include <optional>

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectUnit;

class CardObjectSpell : public CardObject {
 public:
  using CardObject::CardObject;

  std::optional<int> customParameter;          // the spell's power if a skill has created it
  std::vector<CardObjectUnit*> debuffedUnits;  // units that this spell weakens until it is removed
  std::vector<CardObjectUnit*> immuneToDebuffUnits;
  // Whether the spell counts as a played card, so that only units can be played in the next phase. False for
  // spells that a skill creates
  bool callSupportPhase = true;

  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void SetupInCell(const CardPlay& play = {});  // to be called when the spell has arrived in its cell
  void UpdateState(Done debuffCallback);  // weakens units that have come within reach, one after another

  void Removed() override;

 protected:
  void Entered() override;
  void CreateParams() override;
  void Register() override;
  void Unregister() override;

 private:
  void ReplaceFrameByGlass();
  bool canDebuff(const CardObjectUnit& unit) const;
  void DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback);
};

}  // namespace battle
