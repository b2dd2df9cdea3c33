// Fits the lobby's views to the display. Screens are 16:9 at most; on wider displays, their background fills
// the sides. The panel above them uses the whole width. Both leave out parts of the display such as a notch.
#pragma once

#include <array>

#include "runtime/geometry.h"

namespace lobby {

class Panel_LobbyTop;
class Screen;

class DisplayLayout {
 public:
  DisplayLayout() = default;
  // The size of the stage, and how much of it can't be used on the left, at the top, on the right and at the
  // bottom. All in pixels.
  DisplayLayout(int width, int height, const std::array<unsigned, 4>& insets);

  void layoutScreen(Screen& screen) const;
  void layoutTopPanel(Panel_LobbyTop& panel) const;

 private:
  double stage_width_ = 0;
  runtime::Rectangle safe_area_;    // the stage without the insets
  runtime::Rectangle screen_area_;  // the part of it that screens fill
};

}  // namespace lobby
