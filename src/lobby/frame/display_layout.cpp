#include "lobby/frame/display_layout.h"

#include <algorithm>

#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "platform/static_config.h"

namespace lobby {

using platform::StaticConfig::DESIGNTIME_ASPECT, platform::StaticConfig::DESIGNTIME_HEIGHT;

DisplayLayout::DisplayLayout(int width, int height, const std::array<unsigned, 4>& insets)
    : stage_width_(width) {
  const double left = insets[0];
  const double top = insets[1];
  const double right = insets[2];
  const double bottom = insets[3];
  safe_area_ = {left, top, width - left - right, height - top - bottom};

  const double widest_screen = safe_area_.height * DESIGNTIME_ASPECT;
  const double screen_width = std::min(safe_area_.width, widest_screen);
  const double margin = (safe_area_.width - screen_width) / 2;  // on both sides
  screen_area_ = {safe_area_.x + margin, safe_area_.y, screen_width, safe_area_.height};
}

// Scales the screen to the width of its area, and lets it arrange its controls for the remaining height.
void DisplayLayout::layoutScreen(Screen& screen) const {
  const runtime::Rectangle& bounds = screen.bounds();
  const double design_width = bounds.x + bounds.width;
  const double scale = screen_area_.width / design_width;
  screen.setScale(scale);
  screen.setPosition({screen_area_.x, screen_area_.y});
  const double available_height = screen_area_.height / scale;  // in units of the layout
  screen.layoutControls(available_height);
}

// The panel's layout is 1280 units wide. On a display of 2400 x 1080 pixels, a unit has 1.5 pixels, and the
// panel is stretched to 1600 units. On displays narrower than 16:9, it keeps 1280 units, which are smaller.
void DisplayLayout::layoutTopPanel(Panel_LobbyTop& panel) const {
  const double layout_width = panel.bounds().x + panel.bounds().width;  // `stretch` doesn't change it
  const bool is_display_narrow = safe_area_.width < safe_area_.height * DESIGNTIME_ASPECT;
  double pixels_per_unit = safe_area_.width / layout_width;
  double panel_width = layout_width;  // in units
  if (!is_display_narrow) {
    pixels_per_unit = safe_area_.height / DESIGNTIME_HEIGHT;
    panel_width = safe_area_.width / pixels_per_unit;
  }

  // The panel's background also covers the margins outside of the safe area, such as a notch.
  const double left_margin = safe_area_.x / pixels_per_unit;
  const double display_width = stage_width_ / pixels_per_unit;
  panel.stretch(panel_width, left_margin, display_width);
  panel.setScale(pixels_per_unit);
  panel.setPosition({safe_area_.x, safe_area_.y});
}

}  // namespace lobby
