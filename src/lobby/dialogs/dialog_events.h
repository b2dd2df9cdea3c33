// The secret chest, and the goblins of the weekly event.
#pragma once

#include <optional>

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_SecretChest : public Symbol {
 public:
  explicit Dialog_SecretChest(Gui& gui) : Symbol(gui, "asset_dlg_secret_chest") {}
  // Called once a frame. The chest can be opened if `seconds_left` isn't set or is negative.
  void update(std::optional<double> seconds_left);

  Button& btn_open = child("btn_open");
  Button& btn_close = child("btn_close");

 private:
  void rotateGlow();

  DisplayObject& wg_underglow_ = child("wg_underglow");
  DisplayObject &wg_timer_ = child("wg_timer"), &lbl_note_ = child("lbl_note"),
                &lbl_ready_ = child("lbl_ready");
  TextField& lbl_timer_ = child("wg_timer.lbl_timer");
};

class Dialog_WeeklyEventGoblin : public Symbol {
 public:
  explicit Dialog_WeeklyEventGoblin(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_goblins_event") {}
  // Called once a frame. `seconds_left` is the time until the event ends. `seconds_to_next_goblin` is only
  // set while the player has to wait for the next goblin, and if it appears before the event ends.
  void update(double seconds_left, std::optional<double> seconds_to_next_goblin);

  Button& btn_close = child("btn_close");

 private:
  TextField &lbl_note_ = child("lbl_note"), &lbl_hiding_ = child("lbl_hiding");
  TextField& lbl_timer_ = child("lbl_timer");
};

}  // namespace lobby
