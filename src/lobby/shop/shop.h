// The shop, which sells items for coins and emeralds.
#pragma once

#include "lobby/navigator.h"
#include "platform/inapp_purchase.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Screen;
struct ShopPricelistEntry;

class Shop {
 public:
  explicit Shop(Client& client);

  void showShop(ShopItemType category, const Navigator::Done& on_close);

 private:
  void activateCategory(ShopItemType category);
  void showSubscriptions();
  void takeSubscriptions(const runtime::RecordPtr& answer);
  void fillSubscriptions();
  void subscribe(platform::InappSubscriptionAction action, const std::string& id);
  void purchase(const InventorySKU& sku, const ShopPricelistEntry& price);

  // Handle the answer to a purchase, by kind of item
  void receive(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void openBooster(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void openChest(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void unpack(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void becomeVip(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void raiseRating(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void addFusedCards(const InventorySKU& sku, const runtime::RecordPtr& answer);

  void resumeCaller();
  void takeOffShelf(const std::string& package);
  void lookForChest(const runtime::RecordPtr& answer);

  Client& client_;
  bool sells_subscriptions_ = false;       // whether VIP is sold as a subscription
  runtime::RecordPtr subscriptions_;       // the player's subscriptions; null until the server has answered
  runtime::Done subscribing_,              // set while a request for a subscription is pending
      waiting_caller_;                     // `on_close`, delayed by a pending subscription
  const Screen* caller_screen_ = nullptr;  // screen to which the player has returned from the shop
};

}  // namespace lobby
