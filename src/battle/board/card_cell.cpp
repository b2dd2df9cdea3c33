/*
 * A board cell as an entity that stores its type, team and glow flag; its per-frame update and its
 * state update do nothing.
 */
#include "battle/board/card_cell.h"

#include "battle/board/scene.h"
#include "battle/game.h"

namespace battle {

CardCell::CardCell(Game& game, double x, double y, int type, int team)
    : Entity(game, x, y), type(type), team(team) {}
void CardCell::UpdateState() {}
void CardCell::Glow(bool on) { glowing_ = on; }
void CardCell::Added() { Entity::Added(); }
void CardCell::Removed() { Entity::Removed(); }
void CardCell::Update(double) {}

}  // namespace battle
