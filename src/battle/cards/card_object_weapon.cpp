#include "battle/cards/card_object_weapon.h"

namespace battle {

CardObjectWeapon::CardObjectWeapon(Game& game, const CardInfo& cardInfo, double x, double y, int team)
    : CardObject(game, cardInfo, x, y, team) {}
void CardObjectWeapon::Use(CardCell*, const Play&) {}
void CardObjectWeapon::CreateFrame() {}
void CardObjectWeapon::CreateParams() {}

}  // namespace battle
