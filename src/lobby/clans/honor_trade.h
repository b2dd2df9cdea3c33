// The screens where honor is spent: the clan's shop and its altar.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "lobby/requests.h"
#include "lobby/rules/all_items_database.h"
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
  void openShop(ClanShopItemType category, const runtime::Done& on_close);
  void activateCategory(ClanShopItemType category);
  void stock(ClanShopItemType category);  // sets what the player can buy in this category
  void refreshOpenCategory();
  ItemIds nextRanks() const;
  ItemIds missingCardShards() const;
  ItemIds missingHeroes() const;
  void purchase(const InventorySKU& sku, const ShopPricelistEntry& entry, std::size_t slot);
  void requestPurchase(const InventorySKU& sku, const Requests::Price& price);
  void addAndShowPurchase(const InventorySKU& sku, const runtime::Record& answer);
  void raiseRank(const InventoryMilitaryRankSKU& new_rank);

  // The altar
  struct Sacrifice {
    std::string card, victim;  // ids of the card that rises, and of the one that loses its levels
    std::uint32_t price;       // honor
  };
  void showClanAltar(const std::string& id, const runtime::Done& on_close);
  void fillAltar(const std::string& id);
  std::vector<const InventoryUnitCardSKU*> victimsFor(const InventoryUnitCardSKU& sku) const;
  void confirmSacrifice(const Sacrifice& sacrifice);
  void requestSacrifice(const Sacrifice& sacrifice, const Requests::Price& agreed);
  void onSacrificed(const Sacrifice& sacrifice, const runtime::Record& answer);

  Client& client_;
  // Cards that the altar shows in place of victims that the player doesn't own
  std::array<std::unique_ptr<InventoryUnitCard>, 3> unowned_victims_;
};

}  // namespace lobby
