#include "battle/dungeon/rooms/consumables.h"

#include "battle/dungeon/mode_dungeon.h"
#include "battle/sound_manager.h"

namespace battle {

// Pictures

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

// The items of a room

void Consumables::Add(runtime::Point at, bool isHeal) {
  Game& game = room_.game;
  const auto setUp = [&](EffectDungeonConsumable& item) {
    item.layer = game.scene.cellsContainer;
    item.setPosition(at);
    item.isHeal = isHeal;
  };
  const char* pool = isHeal ? "potion" : "weapon";
  auto* item = game.CreateObject<EffectDungeonConsumable>(pool, setUp);
  items_.push_back(item);
}

void Consumables::DropRandomItem(runtime::Point at) {
  constexpr int mostWeapons = 3;  // in each room
  const int draw =
      room_.game.random.RandomInt(99);  // 0 to 25: a potion, 26 to 49: a weapon, 50 to 99: nothing
  if (draw >= 50) return;
  const bool isWeaponDrawn = draw >= 26;
  const bool areWeaponsLeft = weaponsDropped_ < mostWeapons;
  if (isWeaponDrawn && areWeaponsLeft) {
    ++weaponsDropped_;
    AddWeapon(at);
  } else {
    AddPotion(at);  // also in place of a weapon, after the room's last one
  }
}

void Consumables::TakeAllOn(const CardCell* cell) {
  const auto items = items_;  // a copy, because `Take` changes the list
  for (EffectDungeonConsumable* item : items) {
    const CardCell* cellOfItem = room_.cells.at(item->position());
    if (cellOfItem == cell) Take(*item);
  }
}

void Consumables::Take(EffectDungeonConsumable& item) {
  if (item.isHeal) {
    constexpr double healedShare = 0.2;  // of the hero's full health
    DungeonHero& hero = *room_.playerUnit();
    const double healedHealth = hero.maxHealth * healedShare;
    hero.IncreaseHP(static_cast<int>(healedHealth));
  } else {
    room_.mode.TakeWeapon();
  }
  std::erase(items_, &item);
  item.Recycle();  // removes the item from the floor
}

}  // namespace battle
