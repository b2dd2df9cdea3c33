#include "battle/dungeon/rooms/treasure.h"

#include <utility>

#include "battle/board/grid.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/sound_manager.h"

namespace battle {

// Chests

DungeonTreasure::DungeonTreasure(Game& game, Room& room, const RoomObject& chest)
    : Entity(game, chest.x, chest.y), properties(chest), room_(room) {}

void DungeonTreasure::Added() {
  Entity::Added();
  const auto addHalves = [&](const char* picture, double height) {
    runtime::Container& whole = make<runtime::Container>();
    for (const int side : {1, -1}) {
      auto& half = whole.make<runtime::Image>(game.texture(picture)).center();
      half.pivotX *= 2;  // moves the pivot to the edge where both halves meet
      half.scaleX = side;
      half.y = -height;
    }
    return &whole;
  };
  addHalves("treasury", 0);
  lid_ = addHalves("treasury_cap", 20);
  if (visible) sparkle_ = EmitParticles(game, "treasureSparkle", *this, {0, -50});
  dropCells_ = room_.cellsWithin(1, position());
}

void DungeonTreasure::Open() {
  if (!lid_ || !visible || room_.roomTreasureBlocked) return;
  std::exchange(lid_, nullptr)->removeFromParent();
  auto& glow = make<runtime::Image>(game.texture("treasury_glow")).center();
  glow.setPosition({-12, -36});
  glow.setScale(2);
  glow.blendMode = runtime::BlendMode::add;
  game.sounds.PlaySound("treasure_open");
  game.sounds.PlaySound("treasure_drop");
  EmitParticles(game, "treasureDust", *game.scene.CONTAINER_EFFECTS, position());

  constexpr double pause = 200;  // milliseconds
  const int finds = game.random.RandomInt(5, 2);
  Drop();
  for (int i = 1; i < finds; ++i) room_.after(pause * i, [this] { Drop(); });
}

void DungeonTreasure::Drop() {
  enum { charge, potion, weapon };
  const int find = game.random.RandomInt(weapon);
  if (find == charge || dropCells_.empty()) return room_.mode.skills.AwardCharge(position());
  AddPickUp(room_, dropCells_.back()->position(), find == potion);
  dropCells_.pop_back();
}

void DungeonTreasure::Hide() {
  visible = false;
  sparkle_.end();
}

// Pick-ups

void EffectDungeonConsumable::Build() {
  auto& shadow = AddImage("coin_shadow");
  shadow.setScale(4);
  shadow.alpha = 0.75;
  shadow.tint = 0x000000;
  auto& star = AddImage(isHeal ? "star_green" : "star_red");
  star.setScale(4);
  star.blendMode = runtime::BlendMode::add;
  AddImage(isHeal ? "heal_potion" : "weapon_charge").setScale(1.4);
}

void EffectDungeonConsumable::Start() { game.sounds.PlaySound("diamond_drop"); }

void EffectDungeonConsumable::Take() {
  constexpr double heal = 0.2;  // share of the hero's health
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

// Prizes

CardObjectChestDungeon::CardObjectChestDungeon(Game& game, const CardCell& cell)
    : Entity(game, cell.x, cell.y) {
  isCollidable = isMorvShape = true;
}

void CardObjectChestDungeon::Added() {
  Entity::Added();
  make<runtime::Image>(game.texture("chest_gold")).center();
  glint_ = EffectChestDungeon(game, position());
}

void CardObjectChestDungeon::Removed() {
  glint_.end();
  Entity::Removed();
}

void AddPrize(Room& room, CardCell& cell, const char* picture) {
  room.prizeCell = &cell;
  auto image = std::make_shared<runtime::Image>(room.game.texture(picture));
  image->center().setPosition(cell.position());
  room.game.scene.cellsContainer->addChild(image);
  EffectChestDungeon(room.game, cell.position());
}

}  // namespace battle
