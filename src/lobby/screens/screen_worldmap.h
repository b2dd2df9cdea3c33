// The controls above a world map, and the screen that is shown while the map loads. Opened by
// `Navigator::showWorldMap` and `showMapLoading`.
#pragma once

#include "lobby/screens/screen.h"

namespace lobby {

class Screen_WorldMap : public Screen {
 public:
  explicit Screen_WorldMap(Gui& gui) : Screen(gui, "asset_dlg_worldmap") {}
  // Adds the map below the controls. The caller has to remove it.
  void fillup(DisplayObject& wg_map, bool enable_respts);
  // `expts` are exploration points, `respts` are revival points. The times are seconds until the next point;
  // not set: the points are full.
  void update(std::uint32_t expts, std::optional<double> expts_timer, std::uint32_t respts,
              std::optional<double> respts_timer);
  void showHint(std::string_view text);  // shows the text for a few seconds
  std::optional<std::string_view> title() const override { return ""; }
  bool isMap() const override { return true; }

  double expts_flash = 0;  // set this to 1 to make the exploration points flash red for a few seconds

  Button& btn_back = child("btn_back");
  Button& btn_go_home = child("btn_go_home");
  Button& btn_add_expts = child("btn_add_expts");
  Button& btn_add_respts = child("wg_respts.btn_add_respts");

 private:
  void showTimer(TextField& label, std::optional<double> seconds);
  void updateFlash();
  void updateHint();

  TextField &lbl_expts_value_ = child("lbl_expts_value"), &lbl_regen_ = child("lbl_regen");
  DisplayObject &wg_respts_ = child("wg_respts"), &wg_hint_ = child("wg_hint");
  TextField& lbl_hint_ = child("wg_hint.lbl_hint");
  double hint_end_ = 0;  // when the hint disappears, on the game clock
  TextField &lbl_respts_value_ = child("wg_respts.lbl_respts_value"),
            &lbl_respts_regen_ = child("wg_respts.lbl_regen");
};

class Screen_WorldMapLoading : public Screen {
 public:
  explicit Screen_WorldMapLoading(Gui& gui) : Screen(gui, "asset_dlg_loading_worldmap") {}
  std::optional<std::string_view> title() const override { return ""; }

  DisplayObject& wg_panel = child("wg_panel");  // hidden unless a map is loading
};

}  // namespace lobby
