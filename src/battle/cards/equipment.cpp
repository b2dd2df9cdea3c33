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

void Equipment::RemoveWeaponOrMarker(Done callback) {
  if (hasMarker()) {
    RemoveMarker(std::move(callback));
  } else {
    RemoveWeapon(std::move(callback));
  }
}

// Weapons

void Equipment::EquipWeapon(const CardInfo& weapon, int power) {
  if (hasWeaponOrMarker()) {
    // The reference stays valid, because `weapon` is in the game's list of all cards.
    const auto tryAgain = [this, &weapon, power] { EquipWeapon(weapon, power); };
    RemoveWeaponOrMarker(unit_.game.callback(tryAgain));
    return;
  }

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
  if (weaponPower_ == 0) return callback.cancel();  // there is no weapon, so `callback` won't be called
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

// Marks the unit for a special card, such as "mirror". `callback` is called after the animation.
void Equipment::SetMarker(Marker marker, Done callback) {
  if (hasWeaponOrMarker()) {
    const auto tryAgain = [this, marker, callback] { SetMarker(marker, callback); };
    RemoveWeaponOrMarker(unit_.game.callback(tryAgain));
    return;
  }

  specialName_ = marker.action;
  unit_.SetAction(specialName_);
  undoMarker_ = std::move(marker.undo);  // called when the marker is removed
  if (!marker.silent) unit_.game.sounds.PlaySound("card_weapon_set");
  if (marker.showAnim) {
    EffectWeaponEquip(unit_.game, unit_.position(), std::move(callback));
  } else {
    callback();
  }
}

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

// Ends the effect of the special card that has marked the unit.
void Equipment::RemoveMarker(Done callback) {
  if (!hasMarker()) return callback.cancel();  // `callback` won't be called

  unit_.specialToggleHandler = nullptr;  // hits no longer make the unit explode
  const auto undoSpecialCard = std::exchange(undoMarker_, nullptr);
  if (undoSpecialCard) {  // such as a change of sides
    const auto onUndone = [this, callback] { RemoveMarker(callback); };
    undoSpecialCard(unit_, unit_.game.callback(onUndone));
  } else {
    TakeOffMarker(std::move(callback));
  }
}

// The last part of RemoveMarker: restores changed corners, and removes the marker's pictures.
void Equipment::TakeOffMarker(Done callback) {
  if (addedByMarker_) RestoreCorners();  // only set by berserk and toxin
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
