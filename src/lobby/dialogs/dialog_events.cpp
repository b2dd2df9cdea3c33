#include "lobby/dialogs/dialog_events.h"

#include <cmath>
#include <numbers>

#include "core/durations.h"
#include "gui/gui.h"

namespace lobby {

// Such as "02:05"
static std::string countdownText(double seconds_left) {
  const double milliseconds_left = seconds_left * 1000;
  return core::FormatClockTimeInterval(milliseconds_left);
}

void Dialog_SecretChest::update(std::optional<double> seconds_left) {
  if (!gui.mobile) rotateGlow();
  const bool is_locked = seconds_left && *seconds_left >= 0;
  wg_timer_.visible = is_locked;
  lbl_note_.visible = is_locked;
  btn_open.visible = !is_locked;
  lbl_ready_.visible = !is_locked;
  if (is_locked) lbl_timer_.setText(countdownText(*seconds_left));
}

// Lets the rays behind the chest turn slowly.
void Dialog_SecretChest::rotateGlow() {
  constexpr double seconds_per_turn = 30;
  const double seconds_in_turn = std::fmod(gui.loop.clock.now(), seconds_per_turn);
  constexpr double full_turn = 2 * std::numbers::pi;
  wg_underglow_.rotation = full_turn * seconds_in_turn / seconds_per_turn;
}

void Dialog_WeeklyEventGoblin::update(double seconds_left, std::optional<double> seconds_to_next_goblin) {
  lbl_timer_.setText(countdownText(seconds_left));
  lbl_note_.visible = !seconds_to_next_goblin;
  lbl_hiding_.visible = seconds_to_next_goblin.has_value();
  if (!seconds_to_next_goblin) return;
  lbl_hiding_.setText(gui.language.tr("Гоблины спрятались. Следующий появится на Карте Мира через %1",
                                      "The goblins are hiding. The next one will be on the World Map in %1",
                                      {countdownText(*seconds_to_next_goblin)}));
}

}  // namespace lobby
