// The screens where honor is spent: the clan's shop and its altar.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;
struct ShopPricelistEntry;

class HonorTrade {
 public:
  explicit HonorTrade(Client& client);

 private:
  // The shop
  void showClanShop(ClanShopItemType category, const runtime::Done& on_close);
  void activateCategory(ClanShopItemType category);
  void stock(ClanShopItemType category);  // sets what the player can buy in this category
  void restock();
  void purchase(const InventorySKU& sku, const ShopPricelistEntry& price, std::size_t slot);
  void receive(const InventorySKU& sku, const runtime::Record& answer);
  void becomeOfRank(const InventoryMilitaryRankSKU& sku);

  // The altar
  void showClanAltar(const std::string& card, const runtime::Done& on_close);
  void fillAltar(const std::string& card);
  void sacrifice(const std::string& card, const std::string& victim, std::uint32_t price);

  Client& client_;
  // Shown for victims that the player doesn't own
  std::array<std::unique_ptr<InventoryUnitCard>, 3> missing_;
};

}  // namespace lobby
