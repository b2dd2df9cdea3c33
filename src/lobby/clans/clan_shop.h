// The clan's shop, where players spend honor: on military ranks, card shards, revival points and heroes for
// the dungeon. Opened by `Navigator::showClanShop`.
#pragma once

#include <memory>

#include "lobby/requests.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "runtime/done.h"
#include "runtime/record.h"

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
  void activateCategory(ClanShopItemType category);
  void refreshOpenCategory();
  ItemIds stock(ClanShopItemType category) const;  // what the player can buy in this category
  ItemIds nextRanks() const;
  ItemIds missingCardShards() const;
  ItemIds missingHeroes() const;

  // Purchases
  void purchase(const InventorySKU& sku, const ShopPricelistEntry& entry, std::size_t slot);
  void requestPurchase(const InventorySKU& sku, const Requests::Price& price);
  void onPurchased(const InventorySKU& sku, std::uint32_t honor_paid, const runtime::Record& answer);
  void addAndShowPurchase(const InventorySKU& sku, const runtime::Record& answer);
  void raiseRank(const InventoryMilitaryRankSKU& new_rank);
  void addHero(const InventorySKU& hero);
  void addRevivalPoints(const InventorySKU& vial, std::uint32_t points);

  Client& client_;
};

}  // namespace lobby
