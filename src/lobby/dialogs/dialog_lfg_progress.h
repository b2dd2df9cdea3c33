// The search for an opponent.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_LFGProgress : public Symbol {
 public:
  explicit Dialog_LFGProgress(Gui& gui) : Symbol(gui, "asset_dlg_lfg_progress") {}
  void startTimer();
  virtual void update();  // once a frame

  Button& btn_cancel = child("btn_cancel");

 protected:
  double start_time_ = 0;
  TextField& lbl_caption_ = child("lbl_caption");

 private:
  TextField& lbl_timer_ = child("lbl_timer");
};

// In the arena, the player can only cancel after 15 seconds.
class Dialog_ArenaLFGProgress : public Dialog_LFGProgress {
 public:
  explicit Dialog_ArenaLFGProgress(Gui& gui);
  void update() override;
};

}  // namespace lobby
