// A unit's weapon, or the marker of a special card. A unit can only have one of them: each new one first
// removes the old one.
//
// If there is nothing to remove, RemoveWeapon and RemoveMarker don't call their callbacks.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "battle/card_info.h"
#include "battle/done.h"
#include "runtime/image.h"

namespace battle {

class CardObjectUnit;

class Equipment {
 public:
  explicit Equipment(CardObjectUnit& unit) : unit_(unit) {}

  // A weapon raises all corners by its power.
  void EquipWeapon(const CardInfo& weapon, int power);
  void RemoveWeapon(Done callback = {});
  int weaponPower() const { return weaponPower_; }  // 0 without a weapon
  const std::string& weaponName() const { return weaponName_; }
  void PretendToBeArmed();  // for the tutorial: the unit can't get a weapon then

  struct Marker {
    std::string action;  // the word of the special card, such as "mirror"
    std::function<void(CardObjectUnit& unit, Done undone)> undo = {};  // reverts the special card's changes
    bool silent = false;
    bool showAnim = true;
  };
  void SetMarker(Marker marker, Done callback = {});  // calls `callback` when the marker is shown
  void SetCoercionValues(const Corners& values);      // added to the corners until the marker is removed
  void RemoveMarker(Done callback = {});
  const std::string& specialName() const { return specialName_; }  // Marker::action; empty without a marker

  void Update();  // called in each frame
  void Clear();   // called when the unit has been removed from the scene

 private:
  bool hasMarker() const { return !specialName_.empty(); }
  bool hasWeapon() const { return weaponPower_ != 0; }
  void Replace(std::function<void()> equip);
  void TakeWeapon(const CardInfo& weapon, int power);
  void TakeMarker(const Marker& marker, const Done& callback);
  void CompleteMarkerEquiping();
  void TakeOffMarker(Done callback);
  void RestoreCorners();
  void ShowPlate();
  runtime::Image& AddPicture(const std::string& name, double scale, double top);
  runtime::TexturePtr texture(const std::string& name) const;

  CardObjectUnit& unit_;
  int weaponPower_ = 0;
  std::string weaponName_, specialName_;
  std::function<void(CardObjectUnit& unit, Done undone)> undoMarker_;  // see Marker::undo
  std::optional<Corners> addedByMarker_;

  // Pictures on the unit
  runtime::Image* plate_ = nullptr;  // below the marker or weapon
  runtime::Image* marker_ = nullptr;
  runtime::Image* markerGlow_ = nullptr;
};

}  // namespace battle
