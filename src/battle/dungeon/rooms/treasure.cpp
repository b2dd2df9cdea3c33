#include "battle/dungeon/rooms/treasure.h"

#include "battle/board/grid.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/sound_manager.h"

namespace battle {

// Chests

DungeonTreasure::DungeonTreasure(Game& game, Room& room, const RoomObject& chest)
    : Entity(game, chest.x, chest.y), properties(chest), room_(room) {}

// Called when the chest has been added to the room. Creates its pictures.
void DungeonTreasure::Added() {
  Entity::Added();
  AddTwoHalves("treasury", /*height=*/0);
  lid_ = &AddTwoHalves("treasury_cap", /*height=*/20);
  if (visible) sparkle_ = EmitParticles(game, "treasureSparkle", /*layer=*/*this, /*at=*/{0, -50});
  dropCells_ = room_.cellsWithin(1, position());
}

// Adds an image that consists of a picture and its mirror image.
runtime::Container& DungeonTreasure::AddTwoHalves(const char* picture, double height) {
  runtime::Container& whole = make<runtime::Container>();
  for (const int direction : {1, -1}) {
    auto& half = whole.make<runtime::Image>(game.texture(picture)).center();
    half.pivotX *= 2;         // moves the pivot to the edge where both halves meet
    half.scaleX = direction;  // -1 mirrors it
    half.y = -height;
  }
  return whole;
}

void DungeonTreasure::Open() {
  if (isOpen() || !visible || room_.riddle.roomTreasureBlocked()) return;
  lid_->removeFromParent();
  lid_ = nullptr;
  auto& glow = make<runtime::Image>(game.texture("treasury_glow")).center();
  glow.setPosition({-12, -36});
  glow.setScale(2);
  glow.blendMode = runtime::BlendMode::add;
  game.sounds.PlaySound("treasure_open");
  game.sounds.PlaySound("treasure_drop");
  EmitParticles(game, "treasureDust", *game.scene.CONTAINER_EFFECTS, position());
  DropItems();
}

// Drops two to five items, one after another.
void DungeonTreasure::DropItems() {
  constexpr double pause = 200;  // milliseconds
  const int itemCount = game.random.RandomInt(/*max=*/5, /*min=*/2);
  DropItem();
  for (int i = 1; i < itemCount; ++i) {
    room_.after(pause * i, [this] { DropItem(); });
  }
}

// Drops a potion or a weapon on a cell around the chest, or gives the hero a skill charge.
void DungeonTreasure::DropItem() {
  enum { charge, potion, weapon, numKinds };
  const int kind = game.random.RandomInt(/*max=*/numKinds - 1);
  const bool isPlaceLeft = !dropCells_.empty();
  if (kind == charge || !isPlaceLeft) return room_.mode.skills.AwardCharge(position());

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

// Called once for each object, which is reused. Potions and weapons have separate pools, so the pictures stay
// right.
void EffectDungeonConsumable::CreatePictures() {
  auto& shadow = AddImage("coin_shadow");
  shadow.setScale(4);
  shadow.alpha = 0.75;
  shadow.tint = 0x000000;
  auto& star = AddImage(isHeal ? "star_green" : "star_red");
  star.setScale(4);
  star.blendMode = runtime::BlendMode::add;
  auto& item = AddImage(isHeal ? "heal_potion" : "weapon_charge");
  item.setScale(1.4);
}

// Called each time when the item appears on the floor.
void EffectDungeonConsumable::Start() { game.sounds.PlaySound("diamond_drop"); }

void EffectDungeonConsumable::Take() {
  if (isHeal) {
    constexpr double healedShare = 0.2;  // of the hero's full health
    DungeonHero& hero = *room->playerUnit;
    const double healedHealth = hero.maxHealth * healedShare;
    hero.IncreaseHP(static_cast<int>(healedHealth));
  } else {
    room->mode.TakeWeapon();
  }
  std::erase(room->consumables, this);
  Recycle();  // removes the item from the floor
}

static void AddItem(Room& room, Point at, bool isHeal) {
  const auto setUp = [&](EffectDungeonConsumable& item) {
    item.layer = room.game.scene.cellsContainer;
    item.setPosition(at);
    item.room = &room;
    item.isHeal = isHeal;
  };
  const char* pool = isHeal ? "potion" : "weapon";
  auto* item = room.game.CreateObject<EffectDungeonConsumable>(pool, setUp);
  room.consumables.push_back(item);
}

void AddPotion(Room& room, Point at) { AddItem(room, at, /*isHeal=*/true); }

void AddWeapon(Room& room, Point at) { AddItem(room, at, /*isHeal=*/false); }

// Prizes

CardObjectChestDungeon::CardObjectChestDungeon(Game& game, const CardCell& cell)
    : Entity(game, cell.x, cell.y) {
  isCollidable = true;
  isMorvShape = true;  // taps count within the cell's diamond
}

// Called when the chest has been added to the room. Creates its picture.
void CardObjectChestDungeon::Added() {
  Entity::Added();
  make<runtime::Image>(game.texture("chest_gold")).center();
  glint_ = EffectChestDungeon(game, position());
}

// Called when the player has tapped the chest, or when the hero leaves the room.
void CardObjectChestDungeon::Removed() {
  glint_.end();
  Entity::Removed();
}

void AddPrize(Room& room, CardCell& cell, const char* picture) {
  room.prizeCell = &cell;
  runtime::Container& layer = *room.game.scene.cellsContainer;
  auto& prize = layer.make<runtime::Image>(room.game.texture(picture)).center();
  prize.setPosition(cell.position());
  EffectChestDungeon(room.game, cell.position());  // a glint
}

}  // namespace battle
