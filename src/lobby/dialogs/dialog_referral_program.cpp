/*
 * Turns two progress counts into captions and button states: the reward can be taken only when
 * both tasks are done, and the button of task 1 is disabled once that task is done.
 */
#include "lobby/dialogs/dialog_referral_program.h"

#include <algorithm>

namespace lobby {

void Dialog_ReferralProgram::fillup(std::uint32_t task1_progress, std::uint32_t task2_progress) {
  const bool is_task1_done = task1_progress >= 1;
  const bool is_task2_done = task2_progress >= 2;
  // With 5 friends the caption is still "2 / 2".
  const std::uint32_t shown_task2_progress = std::min(task2_progress, 2u);  // more friends may have done so
  lbl_task1_progress_.setText(std::to_string(task1_progress) + " / 1");
  lbl_task2_progress_.setText(std::to_string(shown_task2_progress) + " / 2");
  btn_task1.setEnabled(!is_task1_done);
  btn_take.setEnabled(is_task1_done && is_task2_done);
}

}  // namespace lobby
