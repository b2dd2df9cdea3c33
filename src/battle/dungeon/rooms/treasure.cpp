#include "battle/dungeon/rooms/treasure.h"

#include "battle/board/grid.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"

namespace battle {

DungeonTreasure::DungeonTreasure(Game& game, Room& room, const RoomObject& chest)
    : Entity(game, chest.x, chest.y), properties(chest), room_(room) {}
void DungeonTreasure::Open() {}
void DungeonTreasure::Hide() {}

void EffectDungeonConsumable::Take() {
  constexpr double heal = 0.2;  // of the hero's health
  CardObjectUnitDungeon& hero = *room->playerUnit;
  isHeal ? hero.IncreaseHP(static_cast<int>(hero.maxHealth * heal)) : room->mode.TakeWeapon();
  std::erase(room->consumables, this);
  Recycle();
}

void AddPickUp(Room& room, Point at, bool isHeal) {
  room.consumables.push_back(room.game.CreateObject<EffectDungeonConsumable>(
      isHeal ? "potion" : "weapon", [&](EffectDungeonConsumable& pickUp) {
        pickUp.layer = room.game.scene.cellsContainer;
        pickUp.setPosition(at);
        pickUp.room = &room;
        pickUp.isHeal = isHeal;
      }));
}

void AddPrize(Room& room, CardCell& cell, const char* picture) {
  room.prizeCell = &cell;
  auto image = std::make_shared<runtime::Image>(room.game.texture(picture));
  image->center().setPosition(cell.position());
  room.game.scene.cellsContainer->addChild(image);
}

EffectUse EffectDungeonSkillCharge(Room&, Point, int) { return {}; }

}  // namespace battle
