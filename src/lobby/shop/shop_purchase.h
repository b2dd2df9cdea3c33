// The purchase of an item in the shop: the player confirms the price, the server sells the item, and the
// player sees what it contains.
#pragma once

#include <functional>
#include <memory>

#include "lobby/requests/requests.h"
#include "lobby/rules/inventory_sku.h"
#include "lobby/rules/server_variables.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Shop;
struct FusionPack;

// Owned by its callbacks until the server has answered.
class ShopPurchase : public std::enable_shared_from_this<ShopPurchase> {
 public:
  // `sku` is from the catalogue of all items, `price` from the shop's price list.
  ShopPurchase(Client& client, Shop& shop, const InventorySKU& sku, const ShopPricelistEntry& price)
      : client_(client), shop_(shop), sku_(sku), price_(price) {}

  void confirm();  // offers more coins or emeralds if the player has too few

 private:
  void request(const Requests::Price& agreed_price);
  void explainFailure();
  void onSold();
  void track();

  // These add what was bought to the player's data, and show it.
  void addAndShow();
  void openBooster(const InventoryBoosterSKU& booster);
  void openChest(const InventoryChestSKU& chest);
  void becomeVip(const InventoryVIPSKU& vip);
  void addCatalysts();
  void addExplorationPoints();
  void raiseRating();
  void addFusedCards(const FusionPack& pack);
  void offerDeckEditor(const FusionPack& pack);
  std::function<void()> trophyChestCallback();

  Client& client_;
  Shop& shop_;
  const InventorySKU& sku_;
  const ShopPricelistEntry price_;
  runtime::RecordPtr answer_;  // of the server, once it has sold the item
};

}  // namespace lobby
