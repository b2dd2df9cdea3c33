#include "battle/cards/equipment.h"

#include <algorithm>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"

namespace battle {

// Removes the old weapon or marker, if there is one, then calls `equip`.
void Equipment::Replace(std::function<void()> equip) {
  if (!hasMarker() && !hasWeapon()) return equip();
  // Checks again afterwards, because the unit may have got something else in the meantime.
  const Done onRemoved = unit_.game.callback([this, equip = std::move(equip)] { Replace(equip); });
  if (hasMarker()) {
    RemoveMarker(onRemoved);
  } else {
    RemoveWeapon(onRemoved);
  }
}

// Weapons

void Equipment::EquipWeapon(const CardInfo& weapon, int power) {
  // The reference stays valid, because `weapon` is in the game's list of all cards.
  Replace([this, &weapon, power] { TakeWeapon(weapon, power); });
}

void Equipment::TakeWeapon(const CardInfo& weapon, int power) {
  weaponName_ = weapon.name;
  weaponPower_ = power;
  unit_.game.sounds.PlaySound("card_weapon_set");
  const auto resolveBoard = [this] { unit_.game.mode->StartCalcs(); };
  const auto addPowerToCorners = [this, resolveBoard] {
    if (unit_.isDestroyed) return resolveBoard();
    ShowPlate();
    unit_.ChangeParams(weaponPower_, unit_.game.callback(resolveBoard));  // raises all four corners
  };
  EffectWeaponEquip(unit_.game, unit_.position(), unit_.game.callback(addPowerToCorners));
}

void Equipment::RemoveWeapon(Done callback) {
  if (!hasWeapon()) return callback.cancel();
  unit_.ChangeParams(-weaponPower_);
  weaponPower_ = 0;
  weaponName_.clear();
  if (plate_) plate_->visible = false;
  unit_.game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(unit_.game, unit_.position(), std::move(callback));
}

void Equipment::PretendToBeArmed() {
  weaponPower_ = 1;  // any value above 0 counts as armed
  weaponName_ = "weapon";
}

// Markers of special cards

void Equipment::SetMarker(Marker marker, Done callback) {
  Replace(
      [this, marker = std::move(marker), callback = std::move(callback)] { TakeMarker(marker, callback); });
}

void Equipment::TakeMarker(const Marker& marker, const Done& callback) {
  specialName_ = marker.action;
  unit_.SetAction(specialName_);
  undoMarker_ = marker.undo;
  if (!marker.silent) unit_.game.sounds.PlaySound("card_weapon_set");
  const auto onShown = [this, callback] {
    CompleteMarkerEquiping();
    callback();
  };
  if (marker.showAnim) {
    EffectWeaponEquip(unit_.game, unit_.position(), unit_.game.callback(onShown));
  } else {
    onShown();
  }
}

// Adds the marker's pictures.
void Equipment::CompleteMarkerEquiping() {
  if (unit_.isDestroyed || !hasMarker()) return;
  ShowPlate();
  marker_ = &AddPicture("card_marker_" + specialName_, /*scale=*/1, /*top=*/18);
  markerGlow_ = &AddPicture("card_marker_glow", /*scale=*/2, /*top=*/8);
  markerGlow_->blendMode = runtime::BlendMode::add;
}

void Equipment::SetCoercionValues(const Corners& values) {
  addedByMarker_ = values;
  AddCorners(unit_.params, values);
}

// Reverts the changes of the special card that has marked the unit, then removes the marker.
void Equipment::RemoveMarker(Done callback) {
  if (!hasMarker()) return callback.cancel();
  unit_.specialToggleHandler = nullptr;  // hits no longer make the unit explode
  const auto undoSpecialCard = std::exchange(undoMarker_, nullptr);
  if (!undoSpecialCard) return TakeOffMarker(std::move(callback));
  const auto onUndone = [this, callback] { TakeOffMarker(callback); };
  undoSpecialCard(unit_, unit_.game.callback(onUndone));
}

// Restores changed corners, and removes the marker's pictures.
void Equipment::TakeOffMarker(Done callback) {
  if (!hasMarker()) return callback.cancel();  // removed in the meantime
  if (addedByMarker_) RestoreCorners();        // only set by berserk and toxin
  unit_.RemoveAction(specialName_);
  specialName_.clear();
  if (plate_) plate_->visible = false;
  if (marker_) marker_->removeFromParent();
  if (markerGlow_) markerGlow_->removeFromParent();
  marker_ = markerGlow_ = nullptr;
  unit_.game.sounds.PlaySound("card_weapon_remove");
  EffectWeaponRemove(unit_.game, unit_.position(), std::move(callback));
}

// Undoes berserk, which has raised all corners to the highest one, or toxin, which has lowered them.
void Equipment::RestoreCorners() {
  SubtractCorners(unit_.params, *addedByMarker_);
  addedByMarker_.reset();
  unit_.UpdateParamsTexts();
  const bool wereLowered = specialName_ == Action::TOXIN;
  const CornerChange change = wereLowered ? CornerChange::rise : CornerChange::drop;
  if (unit_.areParamsShown()) EffectParamsChange(unit_, change);
}

// Pictures

void Equipment::ShowPlate() {
  if (!plate_) plate_ = &unit_.markersContainer->make<runtime::Image>(texture("card_armed")).center();
  plate_->visible = true;
}

runtime::Image& Equipment::AddPicture(const std::string& name, double scale, double top) {
  auto& image = unit_.markersContainer->make<runtime::Image>(texture(name));
  image.setScale(scale);
  image.x = -image.width() / 2;  // centred
  image.y = top;
  return image;
}

runtime::TexturePtr Equipment::texture(const std::string& name) const {
  return unit_.game.cardTexture(CardInfo::ID_FIGHTER, name);
}

// Lets the marker pulse, together with those of all other units.
void Equipment::Update() {
  if (!markerGlow_) return;
  const double sharedPulse = unit_.game.scene.cardMarkerGlowAlpha;  // slightly below 0 between two pulses
  markerGlow_->alpha = std::max(0.0, sharedPulse);
  markerGlow_->visible = markerGlow_->alpha > 0;
}

void Equipment::Clear() {
  undoMarker_ = nullptr;
  plate_ = marker_ = markerGlow_ = nullptr;  // removed together with the unit's other pictures
}

}  // namespace battle
