// The results of purchases.
#pragma once

#include <optional>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// For coins found in a chest. The picture is made from the chest's SKU; the coins appear only as a
// number.
class Dialog_ChestCoins : public Symbol {
 public:
  explicit Dialog_ChestCoins(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_purchased_coins") {}
  void fillup(ItemIcons& icons, const InventoryChestSKU& chest_sku, std::uint32_t coins,
              const std::optional<std::string>& alt_text = {});  // default: "You've opened the chest ..."

  Button& btn_close = child("btn_close");
};

// For purchases that are counted in pieces, cards included. Title and description are shown as
// given, so the caller has to translate them.
class Dialog_PurchasedItems : public Symbol {
 public:
  explicit Dialog_PurchasedItems(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_purchased_items") {}
  void fillup(ItemIcons& icons, std::string_view title, std::string_view desc, const InventorySKU& sku,
              std::uint32_t amount);

  Button& btn_close = child("btn_close");
};

// Needs neither ItemIcons nor a SKU, unlike the other boxes here, since fillup inserts no picture.
class Dialog_PurchasedEmeralds : public Symbol {
 public:
  explicit Dialog_PurchasedEmeralds(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_purchased_emeralds") {}
  void fillup(std::uint32_t amount, std::string_view text);

  Button& btn_close = child("btn_close");
};

// The common layout of purchases that change the player's own status
class Dialog_PurchasedStatus : public Symbol {
 public:
  Button& btn_close = child("btn_close");

 protected:
  // Protected, so that the box can only be created through a subclass, which supplies the title.
  Dialog_PurchasedStatus(Gui& gui, const core::Text& title);
  // To be called by the subclass's fillup, with a note that is already translated.
  void show(ItemIcons& icons, const InventorySKU& sku, std::string_view note);
};

class Dialog_PurchasedVIP : public Dialog_PurchasedStatus {
 public:
  explicit Dialog_PurchasedVIP(Gui& gui);
  // `first_time`: the player had no VIP account before.
  void fillup(ItemIcons& icons, const InventoryVIPSKU& vip_sku, bool first_time);
};

// The rank is passed twice: `sku` gives the picture and `rank` the name in the text. The two
// aren't compared, so the caller has to pass a matching pair.
class Dialog_PurchasedRank : public Dialog_PurchasedStatus {
 public:
  explicit Dialog_PurchasedRank(Gui& gui);
  // `rank` is a MilitaryRankType.
  void fillup(ItemIcons& icons, const InventoryMilitaryRankSKU& sku, std::uint32_t rank,
              std::string_view player_name);
};

}  // namespace lobby
