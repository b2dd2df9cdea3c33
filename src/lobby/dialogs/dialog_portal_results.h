// The reward for a won portal trial if it isn't a card.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_PortalResults : public Symbol {
 public:
  explicit Dialog_PortalResults(Gui& gui) : Symbol(gui, "asset_dlg_portal_results") {}
  // `challenge_idx` is the index of the trial, 0 to 2.
  void fillup(std::uint32_t softcurrency_gain, std::uint32_t challenge_idx);

  Button& btn_close = child("btn_close");

 private:
  TextField &lbl_coins_ = child("lbl_coins_value"), &lbl_seal_ = child("lbl_seal");
  DisplayObject &wg_green_seal_shard_ = child("wg_green_seal_shard"),
                &wg_red_seal_shard_ = child("wg_red_seal_shard");
};

}  // namespace lobby
