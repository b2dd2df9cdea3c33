// A card that can be raised by one level, and the three other cards of its family, which can be sacrificed
// for it. Opened by `Navigator::showClanAltar`.
#pragma once

#include <array>

#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/server_variables.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_ClanAltar : public Screen {
 public:
  using Victims = std::array<const InventoryUnitCard*, 3>;

  explicit Screen_ClanAltar(Gui& gui) : Screen(gui, "asset_dlg_clan_altar") {}
  // Sacrificing a card of level L costs honor_pricelist[L - 1]. Levels count from 0.
  void fillup(ItemIcons& icons, const InventoryUnitCard& card, const Victims& victims,
              const ServerVariables::Amounts& honor_pricelist, std::uint32_t max_level);
  std::optional<std::string_view> title() const override;

  struct Slot {
    Symbol& symbol;
    Symbol& wg_card = symbol.child("wg_card");
    TextField& lbl_price = symbol.child("lbl_price");
    Button& btn_sacrifice = symbol.child("btn_sacrifice");
  };
  std::array<Slot, 3> wg_slots = children("wg_slot");
  Button &btn_back = child("btn_back"), &btn_add_honor = child("btn_add_honor");
  TextField& lbl_honor = child("lbl_honor");
};

}  // namespace lobby
