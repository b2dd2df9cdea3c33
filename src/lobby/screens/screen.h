// A view that fills the lobby, below the top panel. Features open it with `client.frame.showScreen`.
#pragma once

#include <optional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace lobby {

// Screens are 1280 wide, and scaled to the display. Their height depends on the display: 720 on most phones,
// 960 on a tablet. The lobby sets it with layoutControls.
class Screen : public Symbol {
 public:
  // The caption that the top panel shows while this is the current screen; not set if there is none.
  virtual std::optional<std::string_view> title() const = 0;
  virtual bool isMap() const { return false; }  // true if it fills the display, without top panel

  // Positions the children for a display of this height, as described in the first line of the layout:
  //   <symbol center="0.57" bottom="btn_back">
  // puts the middle of the content at 57 % of the height, and btn_back at the bottom edge. If there is a
  // child wg_room, the picture of a room, it fills the background.
  virtual void layoutControls(double height);

 protected:
  Screen(Gui& gui, const std::string& layout);

  static constexpr double bottom_offset = 20;  // distance of the lowest children from the bottom edge

 private:
  double contentCenter() const;

  std::vector<DisplayObject*> at_bottom_;
  double relative_center_ = 0;   // `center` in the layout, such as 0.57; 0 if nothing is centred
  double center_in_layout_ = 0;  // vertical centre of the content in the layout
  double current_shift_ = 0;     // how far the content has been moved from there
};

}  // namespace lobby
