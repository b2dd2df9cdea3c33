#include "lobby/screens/screen_worldmap.h"

#include <algorithm>

#include "core/durations.h"
#include "gui/gui.h"

namespace lobby {

void Screen_WorldMap::fillup(DisplayObject& wg_map, bool enable_respts) {
  expts_flash = 0;                     // the exploration points don't flash
  hint_end_ = 0;                       // shows no hint
  addChildAt(wg_map, /*index=*/0);     // below the controls
  wg_respts_.visible = enable_respts;  // the revival points
  update(/*expts=*/0, /*expts_timer=*/std::nullopt, /*respts=*/0, /*respts_timer=*/std::nullopt);
}

void Screen_WorldMap::update(std::uint32_t expts, std::optional<double> expts_timer, std::uint32_t respts,
                             std::optional<double> respts_timer) {
  lbl_expts_value_.setText(std::to_string(expts));
  showTimer(lbl_regen_, expts_timer);
  if (wg_respts_.visible) {
    lbl_respts_value_.setText(std::to_string(respts));
    showTimer(lbl_respts_regen_, respts_timer);
  }
  updateFlash();
  updateHint();
}

// Lets the exploration points flash red. `expts_flash` is 1 at first, and falls until no red can be seen.
void Screen_WorldMap::updateFlash() {
  constexpr double loss_per_second = 1.5;
  expts_flash *= std::max(0.0, 1 - loss_per_second * gui.loop.lastFrameTime());
  constexpr double least_visible = 1. / 256;
  if (expts_flash <= least_visible) expts_flash = 0;

  // Rises above 1, so that the label stays fully red for a moment during the first pulses.
  const double pulse = gui.loop.clock.periodic(/*freq=*/10, /*lo=*/0, /*hi=*/3);
  const double redness = std::min(1.0, expts_flash * pulse);
  const auto green_and_blue = static_cast<float>(1 - redness);
  lbl_expts_value_.color = {1, green_and_blue, green_and_blue};
}

void Screen_WorldMap::updateHint() {
  const double hint_seconds_left = hint_end_ - gui.loop.clock.now();
  wg_hint_.alpha = std::clamp(2 * hint_seconds_left, 0.0, 1.0);  // fades out in the last half second
  wg_hint_.visible = wg_hint_.alpha > 0;
}

void Screen_WorldMap::showHint(std::string_view text) {
  constexpr double reading_time = 4;
  lbl_hint_.setText(text);
  hint_end_ = gui.loop.clock.now() + reading_time;
}

// Shows when the next point will be there. Hides the label if `seconds` isn't set.
void Screen_WorldMap::showTimer(TextField& label, std::optional<double> seconds) {
  label.visible = seconds.has_value();
  if (!seconds) return;
  const std::string time = core::FormatClockTimeInterval(*seconds * 1000);
  label.setText(gui.language.tr("+1 через %1", "+1 in %1", {time}));
}

}  // namespace lobby
