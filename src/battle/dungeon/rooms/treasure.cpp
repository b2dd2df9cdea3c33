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
  lid_->removeFromParent();
  lid_ = nullptr;
  auto& glow = make<runtime::Image>(game.texture("treasury_glow")).center();
  glow.setPosition({-12, -36});
  glow.setScale(2);
  glow.blendMode = runtime::BlendMode::add;
  game.sounds.PlaySound("treasure_open");
  game.sounds.PlaySound("treasure_drop");
  EmitParticles(game, "treasureDust", *game.scene.CONTAINER_EFFECTS, position());

  constexpr double pause = 200;  // milliseconds
  const int itemCount = game.random.RandomInt(/*max=*/5, /*min=*/2);
  DropItem();
  for (int i = 1; i < itemCount; ++i) room_.after(pause * i, [this] { DropItem(); });
}

void DungeonTreasure::DropItem() {
  enum { charge, potion, weapon, kinds };
  const int kind = game.random.RandomInt(kinds - 1);
  if (kind == charge || dropCells_.empty()) return room_.mode.skills.AwardCharge(position());
  const Point place = dropCells_.back()->position();
  dropCells_.pop_back();
  if (kind == potion) {
    AddPotion(room_, place);
  } else {
    AddWeapon(room_, place);
  }
}

void DungeonTreasure::Hide() {
  visible = false;
  sparkle_.end();
}

// Pick-ups

void EffectDungeonConsumable::CreatePictures() {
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
  constexpr double healedShare = 0.2;  // of the hero's health
  CardObjectUnitDungeon& hero = *room->playerUnit;
  if (isHeal) {
    hero.IncreaseHP(static_cast<int>(hero.maxHealth * healedShare));
  } else {
    room->mode.TakeWeapon();
  }
  std::erase(room->consumables, this);
  Recycle();
}

static void AddItem(Room& room, Point at, bool isHeal) {
  const auto setUp = [&](EffectDungeonConsumable& item) {
    item.layer = room.game.scene.cellsContainer;
    item.setPosition(at);
    item.room = &room;
    item.isHeal = isHeal;
  };
  const char* pool = isHeal ? "potion" : "weapon";
  room.consumables.push_back(room.game.CreateObject<EffectDungeonConsumable>(pool, setUp));
}

void AddPotion(Room& room, Point at) { AddItem(room, at, /*isHeal=*/true); }

void AddWeapon(Room& room, Point at) { AddItem(room, at, /*isHeal=*/false); }

// Prizes

CardObjectChestDungeon::CardObjectChestDungeon(Game& game, const CardCell& cell)
    : Entity(game, cell.x, cell.y) {
  isCollidable = true;
  isMorvShape = true;  // taps count within the cell's diamond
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
  auto& image = room.game.scene.cellsContainer->make<runtime::Image>(room.game.texture(picture));
  image.center().setPosition(cell.position());
  EffectChestDungeon(room.game, cell.position());
}

}  // namespace battle
