// A spell in a support cell weakens the units around it that aren't of its element.
#pragma once

#include <optional>

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectUnit;

class CardObjectSpell : public CardObject {
 public:
  CardObjectSpell(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);

  std::optional<int> customParameter;          // the spell's power if a skill has created it
  std::vector<CardObjectUnit*> debuffedUnits;  // units that this spell weakens until it is removed
  std::vector<CardObjectUnit*> immuneToDebuffUnits;

  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void SetupInCell(const CardPlay& play = {});  // to be called when the spell has arrived in its cell
  void UpdateState(Done debuffCallback);  // weakens units that have come within reach, one after another
  void SpecialSelectorTarget(bool show, int allowedTeam = -1);  // shows or hides the mark for golden cards

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override;

 private:
  bool canDebuff(const CardObjectUnit& unit) const;
  void DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback);

  runtime::Image* targetMark_ = nullptr;  // shown if the selected golden card can be played on this spell
};

}  // namespace battle
