#include "battle/dungeon/rooms/card_object_chest_dungeon.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/room_cells.h"
#include "battle/game.h"

namespace battle {

CardObjectChestDungeon::CardObjectChestDungeon(Game& game, const CardCell& cell)
    : Entity(game, cell.x, cell.y) {
  isCollidable = true;
  isMorvShape = true;  // taps count within the cell's diamond
}

void CardObjectChestDungeon::HandleTap(runtime::Point hero) {
  const bool isBesideHero = isWithinCells(1, position(), hero);
  if (isBesideHero) game.scene.Remove(this);
}

// Called when the chest has been added to the room. Creates its picture.
void CardObjectChestDungeon::Added() {
  Entity::Added();
  make<runtime::Image>(game.texture("chest_gold")).center();
  glint_ = EffectChestDungeon(game, position());
}

// Called when the player has taken the chest away, or when the hero leaves the room.
void CardObjectChestDungeon::Removed() {
  glint_.end();
  Entity::Removed();
}

}  // namespace battle
