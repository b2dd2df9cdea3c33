// A view that fills the lobby, below the top panel.
#pragma once

#include <optional>
#include <vector>

#include "lobby/dialogs/view.h"

namespace lobby {

// A screen is 1280 wide, and the lobby scales it to the display. How high it is then depends on the display:
// 720 on most phones, 960 on a tablet. So the lobby tells the height with layoutControls.
class Screen : public Symbol {
 public:
  // The caption in the top panel while the screen is on top; none hides its place there.
  virtual std::optional<std::string_view> title() const = 0;
  virtual bool isMap() const { return false; }  // it fills the display, without panel and background

  // Places the children for that height, as the first line of the layout says:
  //   <symbol center="0.57" bottom="btn_back">
  // puts the middle of the content at 57 % of the height, and btn_back at the lower edge. A room (wg_room)
  // fills the display behind it.
  virtual void layoutControls(double height);

 protected:
  Screen(Gui& gui, const std::string& layout);

  static constexpr double bottomOffset = 20;  // between the lower edge and what is fixed there

 private:
  std::vector<DisplayObject*> at_bottom_;
  double center_;     // 0: nothing is centred
  double middle_;     // of the content, as designed
  double shift_ = 0;  // how far the content has been moved from there
};

}  // namespace lobby
