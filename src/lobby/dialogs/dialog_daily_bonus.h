// The daily bonuses of six days, and the card shards that one of them contains.
#pragma once

#include <functional>
#include <vector>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"
#include "lobby/rules/server_variables.h"

namespace lobby {

class Dialog_DailyBonus : public Symbol {
 public:
  explicit Dialog_DailyBonus(Gui& gui) : Symbol(gui, "asset_dlg_daily_bonus") {}
  void fillup(const std::vector<DailyBonus>& dailybonus_tab, std::uint32_t today);

  Button& btn_take = child("btn_take");
  Button& btn_shards_info = child("btn_shards_info");

 private:
  std::array<Symbol*, 6> slots_ = children("wg_slot");
};

class Dialog_ShardsReceived : public Symbol {
 public:
  explicit Dialog_ShardsReceived(Gui& gui) : Symbol(gui, "asset_dlg_shards_received") {}
  // If `shards` is null, the card is complete and can be clicked.
  void fillup(ItemIcons& icons, const InventoryUnitCardSKU& card, const InventoryItem* shards,
              std::uint32_t required, std::function<void()> on_card_click_fn);

  Button& btn_close = child("btn_close");
  Button& btn_info = child("btn_info");

 private:
  TextField& lbl_note_ = child("lbl_note");
  TextField& lbl_shards_ = child("lbl_shards");
  Symbol& wg_frame_ = child("wg_frame");
};

}  // namespace lobby
