// What a dungeon unit shows besides its card: the border of its class, its health, a number and flashes.
#pragma once

#include <array>
#include <string>

#include "runtime/color.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace battle {

class CardObjectUnitDungeon;
class Game;

// A number that is drawn with one picture for each digit. When it changes, the pictures are reused.
class DigitPictures {
 public:
  // Centres the number at this place of `parent`.
  DigitPictures(const Game& game, runtime::Container& parent, runtime::Point place);

  void Show(int value, runtime::Rgb color);
  void setScale(double scale) { group_.setScale(scale); }

 private:
  const Game& game_;
  runtime::Container& group_;
  std::array<runtime::Image*, 5> pictures_{};  // null until they are needed
  std::string shownText_;
};

class DungeonUnitLook {
 public:
  explicit DungeonUnitLook(CardObjectUnitDungeon& unit);  // adds the pictures to the unit

  void Update(double seconds);       // moves the health bar towards the unit's health, and lets flashes fade
  void FlashHit();                   // called when the unit has been hit
  void ShowIndex(int index);         // an enemy's place in the turn order
  void ShowWeapons(int numWeapons);  // how many weapons the hero has
  void FlashWeapons();               // shows that this number has changed
  void HighlightBorder(bool on);

 private:
  runtime::TexturePtr picture(const std::string& name) const;
  runtime::Container& AddBorder();
  runtime::Image& AddHitFlash();
  runtime::Image& AddHealthBar();
  runtime::Image& AddWeaponFlash();
  void UpdateHealthBar(double seconds);
  void ShowHealth();

  CardObjectUnitDungeon& unit_;
  runtime::Container& border_;
  runtime::Image& hitFlash_;
  runtime::Image& healthBar_;
  DigitPictures health_;
  DigitPictures topNumber_;  // an enemy's place in the turn order, or the number of the hero's weapons
  runtime::Image& weaponFlash_;
  double healthShare_ = 1;  // the displayed share of the health, which changes gradually
};

}  // namespace battle
