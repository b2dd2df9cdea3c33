// A view that fills the lobby, below the top panel.
#pragma once

#include <optional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace lobby {

// Screens are 1280 wide, and scaled to the display. Their height depends on the display: 720 on most phones,
// 960 on a tablet. The lobby sets it with layoutControls.
class Screen : public Symbol {
 public:
  // The caption in the top panel while the screen is on top; not set: its place there is hidden.
  virtual std::optional<std::string_view> title() const = 0;
  virtual bool isMap() const { return false; }  // fills the display, without top panel and background

  // Positions the children for this height, according to the first line of the layout:
  //   <symbol center="0.57" bottom="btn_back">
  // puts the middle of the content at 57 % of the height, and btn_back at the bottom edge. A room (wg_room)
  // fills the display behind them.
  virtual void layoutControls(double height);

 protected:
  Screen(Gui& gui, const std::string& layout);

  static constexpr double bottomOffset = 20;  // between the bottom edge and the children that are fixed to it

 private:
  std::vector<DisplayObject*> at_bottom_;
  double center_;     // 0: nothing is centred
  double middle_;     // vertical centre of the content in the layout
  double shift_ = 0;  // how far the content has been moved from there
};

}  // namespace lobby
