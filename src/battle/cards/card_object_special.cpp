#include "battle/cards/card_object_special.h"

namespace battle {

CardObjectSpecial::CardObjectSpecial(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}
void CardObjectSpecial::Use(CardCell*, const Play&) {}
void CardObjectSpecial::CreateBlackFrame() {}
void CardObjectSpecial::CreateSkilledImages() {}
void CardObjectSpecial::StageResized() {}
void CardObjectSpecial::Removed() { CardObject::Removed(); }
void CardObjectSpecial::Update(double seconds) { CardObject::Update(seconds); }
void CardObjectSpecial::CreateFrame() {}
void CardObjectSpecial::MoveToTarget() {}
void CardObjectSpecial::ActivateEffect() {}

}  // namespace battle
