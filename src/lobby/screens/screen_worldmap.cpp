#include "lobby/screens/screen_worldmap.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "core/numbers.h"
#include "gui/gui.h"

namespace lobby {

void Screen_WorldMap::fillup(DisplayObject& wg_map, bool enable_respts) {
  expts_flash = 0;
  hint_end_ = 0;  // shows no hint
  addChildAt(wg_map, 0);
  wg_respts_.visible = enable_respts;
  update(/*expts=*/0, /*expts_timer=*/{}, /*respts=*/0, /*respts_timer=*/{});
}

void Screen_WorldMap::update(std::uint32_t expts, std::optional<double> expts_timer, std::uint32_t respts,
                             std::optional<double> respts_timer) {
  lbl_expts_value_.setText(std::to_string(expts));  // exploration points
  showTimer(lbl_regen_, expts_timer);
  if (wg_respts_.visible) {
    lbl_respts_value_.setText(std::to_string(respts));  // revival points
    showTimer(lbl_respts_regen_, respts_timer);
  }

  // The flashing gets weaker until it can't be seen any more.
  expts_flash *= std::max(0.0, 1 - 1.5 * gui.loop.lastFrameTime());
  if (expts_flash <= 1. / 256) expts_flash = 0;
  const double pulse = core::remap(std::sin(10 * gui.loop.clock.now()), -1, 1, 0, 3);
  const auto greenAndBlue = static_cast<float>(std::max(0.0, 1 - expts_flash * pulse));
  lbl_expts_value_.color = {1, greenAndBlue, greenAndBlue};

  const double hintSecondsLeft = hint_end_ - gui.loop.clock.now();
  wg_hint_.alpha = std::clamp(2 * hintSecondsLeft, 0.0, 1.0);  // fades out in the last half second
  wg_hint_.visible = wg_hint_.alpha > 0;
}

void Screen_WorldMap::showHint(std::string_view text) {
  constexpr double readingTime = 4;
  lbl_hint_.setText(text);
  hint_end_ = gui.loop.clock.now() + readingTime;
}

void Screen_WorldMap::showTimer(TextField& label, std::optional<double> seconds) {
  label.visible = seconds.has_value();
  if (seconds) {
    label.setText(
        gui.language.tr("+1 через %1", "+1 in %1", {core::FormatClockTimeInterval(*seconds * 1000)}));
  }
}

}  // namespace lobby
