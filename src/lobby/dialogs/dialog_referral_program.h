// The quest of the referral program, in which friends name each other.
#pragma once

#include <cstdint>

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_ReferralProgram : public Symbol {
 public:
  explicit Dialog_ReferralProgram(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_refprog") {}
  // Task 1: the player names the friend who sent the invitation (progress 0 or 1). Task 2: two friends name
  // the player (progress: how many have done so).
  void fillup(std::uint32_t task1_progress, std::uint32_t task2_progress);

  Button &btn_take = child("btn_take"), &btn_task1 = child("btn_task1"), &btn_task2 = child("btn_task2"),
         &btn_close = child("btn_close");

 private:
  TextField &lbl_task1_progress_ = child("lbl_task1_progress"),
            &lbl_task2_progress_ = child("lbl_task2_progress");
};

}  // namespace lobby
