// A spell lies in a support cell and weakens the units around it that are not of its element.
#pragma once

#include <optional>

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectUnit;

class CardObjectSpell : public CardObject {
 public:
  CardObjectSpell(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);

  std::optional<int> customParameter;          // a power given by the skill that made the spell
  std::vector<CardObjectUnit*> debuffedUnits;  // who gets its corners back when the spell goes
  std::vector<CardObjectUnit*> immuneToDebuffUnits;

  void Use(CardCell* targetCell, const CardPlay& play = {}) override;
  void SetupInCell(bool startCalcs = true);
  void UpdateState(Done debuffCallback);  // weakens the units that are new within reach, one after another
  void SpecialSelectorTarget(bool show, int allowedTeam = -1);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override;

 private:
  void DebuffNext(std::vector<CardObjectUnit*> units, Done debuffCallback);

  runtime::Image* target_ = nullptr;
};

}  // namespace battle
