#include "battle/dungeon/rooms/treasure.h"

#include "battle/board/grid.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/scenery.h"
#include "battle/sound_manager.h"

namespace battle {

DungeonTreasure::DungeonTreasure(Game& game, Room& room, const RoomObject& chest)
    : Entity(game, chest.x, chest.y), properties(chest), room_(room) {}

// Called when the chest has been added to the room. Creates its pictures.
void DungeonTreasure::Added() {
  Entity::Added();
  AddTwoHalves("treasury", /*height=*/0);
  lid_ = &AddTwoHalves("treasury_cap", /*height=*/20);
  if (visible) sparkle_ = EmitParticles(game, "treasureSparkle", /*layer=*/*this, /*at=*/{0, -50});
  dropCells_ = room_.cells.within(1, position());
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
  if (isOpen_ || !visible || room_.riddle.roomTreasureBlocked()) return;
  isOpen_ = true;
  lid_->removeFromParent();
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
  const int itemCount = game.random.wholeBetween(2, 5);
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
    room_.consumables.AddPotion(place);
  } else {
    room_.consumables.AddWeapon(place);
  }
}

void DungeonTreasure::Hide() {
  visible = false;
  sparkle_.end();
}

}  // namespace battle
