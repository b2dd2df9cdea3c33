// A building's place on the home screen. It shows the building, or the button that builds it. During an
// upgrade, the building is grey, and a button beside it ends the upgrade at once.
#pragma once

#include <optional>
#include <string>

#include "lobby/dialogs/view.h"

namespace lobby {

class GameSession;
class InventoryBuilding;

class BuildingSite {
 public:
  // `place` is the building's name in the layout: "smith" for "bld_smith".
  BuildingSite(const std::string& building, const Symbol& map, const std::string& place);
  void update(GameSession& session);  // once a frame

  const std::string building;  // such as "bld_smith"
  Symbol& cell;                // shows the building
  Button* const btn_build;     // null for the castle, which every player has
  Symbol& speedup;             // only visible during an upgrade
  Button& btn_speedup = speedup.child("btn_speedup");

 private:
  enum class State { unknown, missing, usable, upgrading };
  void enter(State state);
  void showLevel(const InventoryBuilding& own_building);
  void showRemainingTime(const GameSession& session, const InventoryBuilding& own_building);

  State state_ = State::unknown;  // before the first `update`
  std::optional<std::uint32_t> shown_level_;
  std::optional<long> shown_seconds_;  // on `lbl_timer_`; not set if the label is outdated
  TextField &lbl_timer_ = speedup.child("lbl_timer"), &lbl_price_ = speedup.child("lbl_price"),
            &lbl_title_ = cell.child("lbl_title");
  runtime::DisplayObject& wg_image_ = cell.child("wg_image");
  runtime::DisplayObject* wg_exclamation_ = cell.find("wg_exclamation");  // null if the tile has none
};

}  // namespace lobby
