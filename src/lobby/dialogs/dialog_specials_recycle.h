// The offer to take golden cards along into a duel.
#pragma once

#include <string>
#include <vector>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class User;

class Dialog_SpecialsRecycle : public Symbol {
 public:
  explicit Dialog_SpecialsRecycle(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_specials_recycle") {}
  // `offer` contains the ids of the golden cards that the player would take along. The first three are shown.
  void fillup(ItemIcons& icons, const User& owner, const std::vector<std::string>& offer);

  std::array<Symbol*, 3> wg_slots = children("wg_slot");
  Button &btn_yes = child("btn_yes"), &btn_no = child("btn_no"), &btn_goto_deck = child("btn_goto_deck");

 private:
  std::array<TextField*, 3> lbl_names_ = children("lbl_name");
};

}  // namespace lobby
