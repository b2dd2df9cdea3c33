// The result of a raid.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_RaidResults : public Symbol {
 public:
  explicit Dialog_RaidResults(Gui& gui) : Symbol(gui, "asset_dlg_raid_reward") {}
  void fillup(std::uint32_t reward);  // in coins; the reward is 0 if the raid was lost

  Button& btn_close = child("btn_close");

 private:
  DisplayObject &wg_victory_ = child("wg_victory"), &wg_defeat_ = child("wg_defeat"),
                &wg_coin_icon_ = child("wg_coin_icon"), &wg_lost_ = child("wg_lost");
  TextField &lbl_note_ = child("lbl_note"), &lbl_coins_ = child("lbl_coins");
};

}  // namespace lobby
