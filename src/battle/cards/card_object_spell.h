// A spell lies in a support cell and weakens the units around it that are not of its element.
#pragma once

#include "battle/cards/card_object.h"

namespace battle {

class CardObjectUnit;

class CardObjectSpell : public CardObject {
 public:
  CardObjectSpell(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);

  int customParameter = 0;                     // a power given by the skill that made the spell
  std::vector<CardObjectUnit*> debuffedUnits;  // who gets its corners back when the spell goes
  std::vector<CardObjectUnit*> immuneToDebuffUnits;

  void Use(CardCell* targetCell, const Play& play = {}) override;
  void SetupInCell(bool startCalcs = true);
  void Debuff(Done callback);  // the spell step: one unit after another
  void SpecialSelectorTarget(bool show, int allowedTeam = -1);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateFrame() override;
  void CreateParams() override;

 private:
  runtime::Image* target_ = nullptr;
};

}  // namespace battle
