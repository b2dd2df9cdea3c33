// The controls above a world map, and the screen that is shown while the map loads. Opened by
// `Navigator::showWorldMap` and `showMapLoading`.
#pragma once

#include "lobby/screens/screen.h"

namespace lobby {

class Screen_WorldMap : public Screen {
 public:
  explicit Screen_WorldMap(Gui& gui) : Screen(gui, "asset_dlg_worldmap") {}
  std::optional<std::string_view> title() const override { return ""; }
  bool isMap() const override { return true; }

  // Exploration points ("expts") discover cells of the map, revival points ("respts") revive defeated bosses.
  struct Points {
    std::uint32_t amount = 0;
    std::optional<double> seconds_to_next = {};  // not set if the player has as many as possible
  };
  // Adds the map below the controls. The caller has to remove it.
  void fillup(DisplayObject& wg_map, bool enable_respts);
  void update(const Points& expts, const Points& respts);  // once a frame
  // These flash red for a few seconds.
  void flashExplorationPoints() { expts_flash_strength_ = 1; }
  void flashRevivalPoints() { respts_flash_strength_ = 1; }
  void showHint(std::string_view text);  // for a few seconds

  Button& btn_back = child("btn_back");
  Button& btn_go_home = child("btn_go_home");
  Button& btn_add_expts = child("btn_add_expts");  // sells exploration points
  Button& btn_add_respts = child("wg_respts.btn_add_respts");

 private:
  void showPoints(const Points& points, TextField& lbl_amount, TextField& lbl_timer);
  void updateFlashes();
  double nextFlashStrength(double strength) const;
  void updateHint();

  TextField& lbl_expts_value_ = child("lbl_expts_value");
  TextField& lbl_regen_ = child("lbl_regen");

  DisplayObject& wg_respts_ = child("wg_respts");
  TextField& lbl_respts_value_ = child("wg_respts.lbl_respts_value");
  TextField& lbl_respts_regen_ = child("wg_respts.lbl_regen");

  double expts_flash_strength_ = 0, respts_flash_strength_ = 0;  // 1 at first, then falls to 0

  DisplayObject& wg_hint_ = child("wg_hint");
  TextField& lbl_hint_ = child("wg_hint.lbl_hint");
  double hint_end_ = 0;  // when the hint disappears, on the game clock
};

class Screen_WorldMapLoading : public Screen {
 public:
  explicit Screen_WorldMapLoading(Gui& gui) : Screen(gui, "asset_dlg_loading_worldmap") {}
  std::optional<std::string_view> title() const override { return ""; }

  DisplayObject& wg_panel = child("wg_panel");  // hidden unless a map is loading
};

}  // namespace lobby
