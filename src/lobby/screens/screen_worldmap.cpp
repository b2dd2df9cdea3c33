#include "lobby/screens/screen_worldmap.h"

#include <algorithm>

#include "core/durations.h"
#include "gui/gui.h"

namespace lobby {

void Screen_WorldMap::fillup(DisplayObject& wg_map, bool enable_respts) {
  addChildAt(wg_map, /*index=*/0);  // below the controls
  wg_respts_.visible = enable_respts;
  expts_flash_strength_ = 0;
  respts_flash_strength_ = 0;
  hint_end_ = 0;                        // shows no hint
  update(/*expts=*/{}, /*respts=*/{});  // until the next frame
}

void Screen_WorldMap::update(const Points& expts, const Points& respts) {
  showPoints(expts, lbl_expts_value_, lbl_regen_);
  if (wg_respts_.visible) showPoints(respts, lbl_respts_value_, lbl_respts_regen_);
  updateFlashes();
  updateHint();
}

// Shows the points, and when the next one will be there.
void Screen_WorldMap::showPoints(const Points& points, TextField& lbl_amount, TextField& lbl_timer) {
  lbl_amount.setText(std::to_string(points.amount));
  lbl_timer.visible = points.seconds_to_next.has_value();
  if (!points.seconds_to_next) return;
  const std::string time = core::FormatClockTimeInterval(*points.seconds_to_next * 1000);
  lbl_timer.setText(gui.language.tr("+1 через %1", "+1 in %1", {time}));
}

// Returns how strong a flash is in the next frame. It gets weaker until no red can be seen.
double Screen_WorldMap::nextFlashStrength(double strength) const {
  constexpr double loss_per_second = 1.5;
  strength *= std::max(0.0, 1 - loss_per_second * gui.loop.lastFrameTime());
  constexpr double least_visible = 1. / 256;
  if (strength <= least_visible) return 0;
  return strength;
}

// Returns the colour of a label: white if `flash` is 0, red if it is 1 or more.
static runtime::Color flashColor(double flash) {
  const auto green_and_blue = static_cast<float>(1 - std::min(1.0, flash));
  return {1, green_and_blue, green_and_blue};
}

// Lets the points that the player lacks flash red.
void Screen_WorldMap::updateFlashes() {
  expts_flash_strength_ = nextFlashStrength(expts_flash_strength_);
  respts_flash_strength_ = nextFlashStrength(respts_flash_strength_);

  // Rises above 1, so that the label stays fully red for a moment during the first pulses.
  const double pulse = gui.loop.clock.periodic(/*freq=*/10, /*lo=*/0, /*hi=*/3);
  const double expts_flash = expts_flash_strength_ * pulse;
  const double respts_flash = respts_flash_strength_ * pulse;
  lbl_expts_value_.color = flashColor(expts_flash);
  lbl_respts_value_.color = flashColor(respts_flash);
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

}  // namespace lobby
