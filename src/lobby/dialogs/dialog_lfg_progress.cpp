#include "lobby/dialogs/dialog_lfg_progress.h"

#include <algorithm>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

void Dialog_LFGProgress::startTimer() { start_time_ = gui.loop.clock.now(); }

// Shows how long the search has taken: seconds and milliseconds, as in 05:250, preceded by longer units if
// needed: 1:01:00:00:000
void Dialog_LFGProgress::update() {
  const double elapsed_seconds = std::max(0.0, gui.loop.clock.now() - start_time_);
  const auto milliseconds = static_cast<long long>(elapsed_seconds * 1000);
  const long long seconds = milliseconds / 1000;
  const long long minutes = seconds / 60;
  const long long hours = minutes / 60;
  const long long days = hours / 24;

  const auto with_zeros = [](long long value, std::size_t digits) {
    return core::Zeropad(static_cast<std::uint32_t>(value), digits);
  };
  std::string text;
  if (days > 0) text += std::to_string(days) + ":";
  if (hours > 0) text += with_zeros(hours % 24, 2) + ":";
  if (minutes > 0) text += with_zeros(minutes % 60, 2) + ":";
  text += with_zeros(seconds % 60, 2) + ":";
  text += with_zeros(milliseconds % 1000, 3);
  lbl_timer_.setText(text);
}

Dialog_ArenaLFGProgress::Dialog_ArenaLFGProgress(Gui& gui) : Dialog_LFGProgress(gui) {
  lbl_caption_.setText(gui.language.tr("ОЖИДАНИЕ ПРОТИВНИКА...", "WAITING FOR AN OPPONENT..."));
}

// Also shows on the button how long the player has to wait before cancelling the search.
void Dialog_ArenaLFGProgress::update() {
  Dialog_LFGProgress::update();
  constexpr double seconds_until_cancellable = 15;
  const double elapsed_seconds = gui.loop.clock.now() - start_time_;
  const double seconds_left = seconds_until_cancellable - elapsed_seconds;
  const bool is_cancellable = seconds_left <= 0;
  btn_cancel.setEnabled(is_cancellable);
  if (is_cancellable) {
    btn_cancel.setText(gui.language.tr("ОТМЕНА", "CANCEL"));
  } else {
    btn_cancel.setText(core::FormatClockTimerShort(seconds_left));
  }
}

}  // namespace lobby
