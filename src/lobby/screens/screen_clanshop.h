// Items that are sold for honour, one category at a time. Opened by `Navigator::showClanShop`.
#pragma once

#include <functional>
#include <optional>

#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Clanshop : public Screen {
 public:
  // `slot` is the item's position on the screen.
  using Purchase =
      std::function<void(const InventorySKU& sku, const ShopPricelistEntry& price, std::size_t slot)>;
  using Describe = std::function<void(const InventorySKU& sku)>;

  explicit Screen_Clanshop(Gui& gui);
  // The caller then opens a category. The session must exist as long as the screen is open.
  void fillup(const GameSession& session, ItemIcons& icons, std::uint32_t discount_perc,
              Purchase on_purchase_click_fn, Describe on_item_info_click_fn);
  // Opens a category with these items, unless it is already open.
  void activateCategory(ClanShopItemType category, const ItemIds& ids);
  std::optional<ClanShopItemType> activeCategory() const { return active_cat_; }
  void refreshActivePage(const ItemIds& ids);  // replaces the items of the open category
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_add_honor = child("btn_add_honor");
  TextField& lbl_honor = child("lbl_honor");
  std::array<Button*, 4> buttons_by_category{&button("btn_category1"), &button("btn_category2"),
                                             &button("btn_category3"), &button("btn_category4")};

 private:
  struct Slot {
    Symbol& symbol;
    TextField& lbl_iteminfo = symbol.child("lbl_iteminfo");
    TextField& lbl_price = symbol.child("lbl_price");
    Button& btn_buy = symbol.child("btn_buy");
    Button& btn_info = symbol.child("btn_info");
    const InventorySKU* sku = nullptr;  // the item on offer; like `price`, only null while the slot is hidden
    const ShopPricelistEntry* price = nullptr;
  };
  void showItem(Slot& slot, const std::string& id);

  std::array<Slot, 3> wg_slots_ = children("wg_slot");
  std::optional<ClanShopItemType> active_cat_;
  const GameSession* session_ = nullptr;
  ItemIcons* icons_ = nullptr;
  std::uint32_t discount_perc_ = 0;
  Purchase on_purchase_click_fn_;
  Describe on_item_info_click_fn_;
};

}  // namespace lobby
