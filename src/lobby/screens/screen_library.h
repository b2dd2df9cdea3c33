// Items that are sold for ancient scrolls. Each level of the library adds one. Opened by
// `Navigator::showLibrary`.
#pragma once

#include "lobby/data/game_session.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Library : public Screen {
 public:
  explicit Screen_Library(Gui& gui) : Screen(gui, "asset_dlg_library") {}
  std::optional<std::string_view> title() const override;
  // Shows which items the player's library already sells, and for how much.
  void fillup(const GameSession& session);

  Button &btn_back = child("btn_back"), &btn_goto_deck = child("wg_stock.btn_goto_deck");
  TextField& lbl_scrolls_amount = child("wg_stock.lbl_scrolls_amount");
  struct Slot {
    Symbol& symbol;
    Button &btn_buy = symbol.child("btn_buy"), &btn_info = symbol.child("btn_info");
    TextField& lbl_price = symbol.child("lbl_price");
  };
  std::array<Slot, 4> wg_slots{Slot{symbol("wg_slot_hp")}, Slot{symbol("wg_slot_tomes")},
                               Slot{symbol("wg_slot_runes")}, Slot{symbol("wg_slot_blackcard")}};
};

}  // namespace lobby
