// The shop, one category of items at a time. Opened by `Navigator::showShop`.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen.h"
#include "platform/inapp_purchase.h"

namespace lobby {

class Screen_Shop : public Screen {
 public:
  explicit Screen_Shop(Gui& gui) : Screen(gui, "asset_dlg_shop") {}
  std::optional<std::string_view> title() const override;

  using Purchase = std::function<void(const InventorySKU& sku, const ShopPricelistEntry& price)>;
  using Describe = std::function<void(const InventorySKU& sku)>;
  // The caller then opens a category. The session must exist as long as the screen is open.
  void fillup(const GameSession& session, ItemIcons& icons, Purchase on_purchase_click_fn,
              Describe on_item_info_click_fn);
  void activateCategory(ShopItemType category, const ItemIds& ids);  // does nothing if it is already open
  void resetCategory();  // the next activateCategory redraws the page, even if it is open
  std::optional<ShopItemType> activeCategory() const { return active_cat_; }

  // Opens the VIP category for a player who is VIP. In place of items, it shows when the VIP account ends
  // (Unix time in milliseconds).
  void showVipAccount(double generic_vip_ends);
  using SubAction = std::function<void(platform::InappSubscriptionAction action, const std::string& id)>;
  // Opens the VIP category for stores that sell VIP as a subscription. It contains the active subscription
  // or, if there is none, the products in the order of the category's items. The store's logo, if any, is
  // shown before the prices.
  void showSubscriptions(const std::vector<platform::InappSKU>& products,
                         const platform::InappSubscription* active, const runtime::TexturePtr& logo,
                         SubAction on_sub_action_fn);

  Button& btn_back = child("btn_back");
  std::array<Button*, 6> buttons_by_category = children("btn_category");
  Button* booster_for_tutorial = nullptr;  // buys the first item of the page

 private:
  struct Slot {
    Symbol& symbol;
    TextField& lbl_iteminfo = symbol.child("lbl_iteminfo");
    Button& btn_buy = symbol.child("btn_buy");
    Button& btn_info = symbol.child("btn_info");
    // The price. Only that in the item's currency is visible.
    DisplayObject& wg_coins = symbol.child("wg_coins");
    TextField& lbl_coins = symbol.child("wg_coins.lbl_price");
    DisplayObject& wg_price_hard = symbol.child("wg_price_hard");
    TextField& lbl_emeralds = symbol.child("wg_price_hard.lbl_price");
    Symbol& wg_price_inapp = symbol.child("wg_price_inapp");  // money
    TextField& lbl_money = symbol.child("wg_price_inapp.lbl_price");
  };
  void selectCategory(ShopItemType category);
  void showGoods(const ItemIds& ids);
  void showGood(Slot& slot, const std::string& id);
  void showItem(Slot& slot, const InventorySKU& sku);
  void showSubscriptionProduct(Slot& slot, const InventorySKU& sku, const platform::InappSKU& product,
                               const runtime::TexturePtr& logo);
  void showActiveSubscription(const platform::InappSubscription& subscription);
  std::string dateAndTime(double time) const;

  std::array<Slot, 3> wg_slots_ = children("wg_slot");
  Symbol& wg_vip_ = child("wg_vip");
  Symbol& wg_subscription_ = child("wg_subscription");
  std::optional<ShopItemType> active_cat_;
  const GameSession* session_ = nullptr;
  ItemIcons* icons_ = nullptr;
  Purchase on_purchase_click_fn_;
  Describe on_item_info_click_fn_;
  SubAction on_sub_action_fn_;
};

}  // namespace lobby
