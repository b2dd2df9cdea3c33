// The clan's shop, where players spend honor. Opened by `Navigator::showClanShop`.
#pragma once

#include <array>
#include <memory>

#include "lobby/clans/clan_goods.h"
#include "lobby/requests/requests.h"
#include "lobby/rules/enums.h"
#include "runtime/done.h"

namespace lobby {

class Client;
struct ShopPricelistEntry;

class ClanShop {
 public:
  explicit ClanShop(Client& client);

 private:
  void showClanShop(ClanShopItemType category, const runtime::Done& on_close);
  void openShop(ClanShopItemType category, const runtime::Done& on_close);
  void handleCategoryClicks(const std::shared_ptr<ClanShopItemType>& last_category);
  void fillScreen(ClanShopItemType category);

  // What is on offer
  ClanGoods& goodsOf(ClanShopItemType category) const;
  void activateCategory(ClanShopItemType category);
  void refreshOpenCategory();

  // Purchases
  void purchase(const InventorySKU& sku, const ShopPricelistEntry& entry, std::size_t slot);
  void requestPurchase(ClanGoods& goods, const InventorySKU& sku, const Requests::Price& price);

  Client& client_;
  const std::array<std::unique_ptr<ClanGoods>, 4> goods_;  // by ClanShopItemType
};

}  // namespace lobby
