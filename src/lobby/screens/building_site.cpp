#include "lobby/screens/building_site.h"

#include <cmath>

#include "core/durations.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"

namespace lobby {

BuildingSite::BuildingSite(const std::string& building, const Symbol& map, const std::string& place)
    : building(building),
      cell(map.child("wg_" + place)),
      btn_build(map.find<Button>("btn_selector_" + place)),
      speedup(map.child("wg_speedup_" + place)) {
  cell.setClickable(true);
  speedup.displayObject("wg_icon_chestkey").visible = false;  // the price is in emeralds
}

// Mines produce resources, and the warehouse contains trophy chests.
static bool canCollectHere(const User& user, const InventoryBuilding& building) {
  if (building.upgrading()) return false;  // the player can't enter it
  const auto* mine = dynamic_cast<const InventoryBuildingMine*>(&building);
  if (mine) return mine->canCollectResources();
  return user.hasTrophiesReadyToOpen();
}

void BuildingSite::update(GameSession& session) {
  InventoryBuilding* own_building = session.user.inventoryBuilding(building);
  if (!own_building) return enter(State::missing);

  enter(own_building->upgrading() ? State::upgrading : State::usable);
  showLevel(*own_building);
  own_building->upgrade_complete = false;  // since the new level is shown now
  if (wg_exclamation_) wg_exclamation_->visible = canCollectHere(session.user, *own_building);
  if (state_ == State::upgrading) showRemainingTime(session, *own_building);
}

void BuildingSite::enter(State state) {
  if (state == state_) return;
  state_ = state;
  const bool is_missing = state == State::missing;
  const bool is_upgrading = state == State::upgrading;
  cell.visible = !is_missing;
  if (btn_build) btn_build->visible = is_missing;
  speedup.visible = is_upgrading;
  cell.setUnaffectedByInteractions(is_upgrading);
  wg_image_.filters.clear();
  if (is_upgrading) wg_image_.filters.push_back(cell.gui.looks.filter_desat100);  // grey
  shown_seconds_.reset();
}

// Shows the building's name with its level.
void BuildingSite::showLevel(const InventoryBuilding& own_building) {
  const std::uint32_t level = own_building.level();
  if (shown_level_ == level) return;
  shown_level_ = level;
  const std::string shown_number = std::to_string(level + 1);  // players count levels from 1
  lbl_title_.setText(own_building.sku().name + " " + shown_number);
}

// Shows the remaining time of an upgrade, and the price for ending it at once. Both only change when a second
// has passed.
void BuildingSite::showRemainingTime(const GameSession& session, const InventoryBuilding& own_building) {
  const double now = session.clock.now();
  const double seconds_left = *own_building.upgrade_end_time - now;
  const long whole_seconds = std::lround(std::floor(seconds_left));
  if (shown_seconds_ == whole_seconds) return;

  shown_seconds_ = whole_seconds;
  lbl_timer_.setText(core::FormatClockTimeInterval(seconds_left * 1000));
  const std::uint32_t price = session.server_vars.buildingUpgradeSpeedupPrice(own_building, now);
  lbl_price_.setText(std::to_string(price));
}

}  // namespace lobby
