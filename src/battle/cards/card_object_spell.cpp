#include "battle/cards/card_object_spell.h"

namespace battle {

CardObjectSpell::CardObjectSpell(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}
void CardObjectSpell::Use(CardCell*, const Play&) {}
void CardObjectSpell::SetupInCell(bool) {}
void CardObjectSpell::Debuff(Done callback) { callback(); }
void CardObjectSpell::SpecialSelectorTarget(bool, int) {}
void CardObjectSpell::Added() { CardObject::Added(); }
void CardObjectSpell::Removed() { CardObject::Removed(); }
void CardObjectSpell::Update(double seconds) { CardObject::Update(seconds); }
void CardObjectSpell::CreateFrame() {}
void CardObjectSpell::CreateParams() {}

}  // namespace battle
