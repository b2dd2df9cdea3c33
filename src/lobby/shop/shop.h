// The shop, which sells items for coins and emeralds. Opened by `Navigator::showShop`.
#pragma once

#include <memory>
#include <optional>

#include "lobby/navigator.h"
#include "lobby/requests.h"
#include "platform/inapp_purchase.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Screen;
struct ShopPricelistEntry;

class Shop {
 public:
  explicit Shop(Client& client);

  // `resume_caller` may be empty. It is called when the shop has closed and no subscription is pending.
  void showShop(ShopItemType category, const Navigator::Done& resume_caller);

 private:
  void handleCategoryClicks(const std::shared_ptr<ShopItemType>& last_category);
  void fillShop(ShopItemType category);
  void resumeCaller(const Navigator::Done& resume_caller);
  void activateCategory(ShopItemType category);
  std::optional<double> vipEnd();
  void showSubscriptions();
  void storeSubscriptions(const runtime::RecordPtr& answer);
  void fillSubscriptions();
  void subscribe(platform::InappSubscriptionAction action, const std::string& id);
  void onSubscriptionChanged(const runtime::RecordPtr& answer);
  void resumeWaitingCaller();

  void purchase(const InventorySKU& sku, const ShopPricelistEntry& price);
  void requestPurchase(const InventorySKU& sku, const ShopPricelistEntry& price,
                       const Requests::Price& agreed_price);
  void onPurchased(const InventorySKU& sku, const ShopPricelistEntry& price,
                   const runtime::RecordPtr& answer);
  void trackPurchase(const InventorySKU& sku, const ShopPricelistEntry& price);
  void addAndShowPurchase(const InventorySKU& sku, const runtime::RecordPtr& answer);

  // Handle the answer to a purchase, by kind of item
  void openBooster(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void openChest(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void addCatalysts(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void addExplorationPoints(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void becomeVip(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void raiseRating(const InventorySKU& sku, const runtime::RecordPtr& answer);
  void addFusedCards(const InventorySKU& sku);

  void offerDeckEditor(bool is_first_order);
  void removePackage(const std::string& package);
  void leaveForDeck();

  Client& client_;
  bool sells_subscriptions_ = false;       // whether VIP is sold as a subscription
  runtime::RecordPtr subscriptions_;       // the player's subscriptions; null until the server has answered
  runtime::Done pending_subscription_,     // set while a request for a subscription is pending
      resume_waiting_caller_;              // `resume_caller`, delayed by a pending subscription
  const Screen* caller_screen_ = nullptr;  // screen to which the player has returned from the shop
};

}  // namespace lobby
