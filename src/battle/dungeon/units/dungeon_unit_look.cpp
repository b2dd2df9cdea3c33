#include "battle/dungeon/units/dungeon_unit_look.h"

#include <algorithm>
#include <cmath>

#include "battle/colors.h"
#include "battle/dungeon/units/card_object_unit_dungeon.h"
#include "battle/game.h"
#include "bridge/four_quadrants.h"

namespace battle {

namespace {

constexpr runtime::Rgb markedBorder = 0xFFDE00;
constexpr double healthY = 92, topNumberY = -142;  // the centres of the health bar and of the upper number
constexpr double invisibleShare = 0.001;           // share of the health bar that is too small to see

}  // namespace

// Numbers

DigitPictures::DigitPictures(const Game& game, runtime::Container& parent, runtime::Point place)
    : game_(game), group_(parent.make<runtime::Container>()) {
  group_.setPosition(place);
}

void DigitPictures::Show(int value, runtime::Rgb color) {
  constexpr double spacing = 0.7;  // share of a picture's width
  const std::string text = std::to_string(value).substr(0, pictures_.size());
  if (text == shownText_) return;
  shownText_ = text;

  double width = 0;
  for (std::size_t i = 0; i < pictures_.size(); ++i) {
    if (!pictures_[i]) pictures_[i] = &group_.make<runtime::Image>();
    runtime::Image& digit = *pictures_[i];
    digit.visible = i < text.size();
    if (!digit.visible) continue;
    const std::string pictureName = std::string("params_") + text[i];  // such as "params_7"
    digit.texture = game_.cardTexture(CardInfo::ID_FIGHTER, pictureName);
    digit.tint = color;
    digit.x = width;
    if (digit.texture) width += spacing * digit.texture->width();
  }
  group_.pivotX = width / 2;  // centres the number
  group_.pivotY = pictures_[0]->height() / 2;
}

// The unit's pictures

// Each picture covers those before it.
DungeonUnitLook::DungeonUnitLook(CardObjectUnitDungeon& unit)
    : unit_(unit),
      border_(AddBorder()),
      hitFlash_(AddHitFlash()),
      healthBar_(AddHealthBar()),
      health_(unit.game, unit, {0, healthY}),
      topNumber_(unit.game, unit, {0, topNumberY}),
      weaponFlash_(AddWeaponFlash()) {
  health_.setScale(1.25);  // so that it can be read even in the widest room
  ShowHealth();
}

// Returns a picture from the card atlas.
runtime::TexturePtr DungeonUnitLook::picture(const std::string& name) const {
  return unit_.game.cardTexture(unit_.cardInfo->kind, name);
}

runtime::Container& DungeonUnitLook::AddBorder() {
  const std::string quarterOfBorder = "class_" + std::to_string(unit_.typeID) + "_border";
  return unit_.make<bridge::FourQuadrants>(picture(quarterOfBorder));
}

runtime::Image& DungeonUnitLook::AddHitFlash() {
  auto& flash = unit_.make<runtime::Image>(picture("glow_effect")).center();
  flash.setScale(4);
  flash.alpha = 0;
  unit_.setChildIndex(*unit_.effectsContainer, unit_.numChildren() - 1);  // to the front
  return flash;
}

// Adds the bar with its frame.
runtime::Image& DungeonUnitLook::AddHealthBar() {
  auto& frame = unit_.make<runtime::Image>(picture("hpbar_container")).center();
  frame.y = healthY;

  constexpr double inset = 11;  // from the frame's upper edge
  auto& bar = unit_.make<runtime::Image>(picture("hpbar"));
  const double top = healthY - frame.height() / 2;
  bar.setPosition({-bar.width() / 2, top + inset});
  bar.tint = unit_.isPlayers() ? green : red;
  return bar;
}

runtime::Image& DungeonUnitLook::AddWeaponFlash() {
  auto& flash = unit_.make<runtime::Image>(unit_.game.texture("star_yellow")).center();
  flash.y = topNumberY;
  flash.setScale(4);
  flash.blendMode = runtime::BlendMode::add;
  flash.alpha = 0;
  return flash;
}

void DungeonUnitLook::Update(double seconds) {
  UpdateHealthBar(seconds);
  constexpr double hitFading = 5, weaponFading = 2;  // per second
  hitFlash_.alpha = std::max(0.0, hitFlash_.alpha - hitFading * seconds);
  weaponFlash_.alpha = std::max(0.0, weaponFlash_.alpha - weaponFading * seconds);
}

void DungeonUnitLook::UpdateHealthBar(double seconds) {
  const double actualShare = unit_.maxHealth > 0 ? double(unit_.health) / unit_.maxHealth : 0;
  if (healthShare_ == actualShare) return;

  constexpr double easing = 10;  // share of the difference per second
  const double difference = actualShare - healthShare_;
  healthShare_ += difference * std::min(1.0, easing * seconds);
  const double remainingDifference = std::abs(actualShare - healthShare_);
  if (remainingDifference <= invisibleShare) healthShare_ = actualShare;
  ShowHealth();
}

// Shows the health as a bar and a number. While the bar is moving, the number changes with it.
void DungeonUnitLook::ShowHealth() {
  const double shownHealth = unit_.maxHealth * healthShare_;
  const int roundedHealth = static_cast<int>(std::lround(shownHealth));
  healthBar_.scaleX = healthShare_;
  health_.Show(roundedHealth, white);
}

void DungeonUnitLook::FlashHit() { hitFlash_.alpha = 1; }

void DungeonUnitLook::ShowIndex(int index) { topNumber_.Show(index, white); }

void DungeonUnitLook::ShowWeapons(int numWeapons) { topNumber_.Show(numWeapons, yellow); }

void DungeonUnitLook::FlashWeapons() { weaponFlash_.alpha = 1; }

void DungeonUnitLook::HighlightBorder(bool on) {
  const double scale = on ? 1.1 : 1;
  const runtime::Rgb color = on ? markedBorder : white;
  border_.setScale(scale);
  border_.color = runtime::Color(color);
}

}  // namespace battle
