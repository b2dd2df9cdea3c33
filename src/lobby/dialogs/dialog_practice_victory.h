// The small reward for winning a practice battle, with buttons for what to do next.
#pragma once

#include "core/formats.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_PracticeVictory : public Symbol {
 public:
  explicit Dialog_PracticeVictory(Gui& gui) : Symbol(gui, "asset_dlg_practice_victory") {}
  void fillup(std::uint32_t coins) { lbl_coins_.setText(core::FormatPrice(coins)); }

  Button &btn_close = child("btn_close"), &btn_worldmap = child("btn_worldmap"),
         &btn_raid = child("btn_raid");

 private:
  TextField& lbl_coins_ = child("lbl_coins");
};

}  // namespace lobby
