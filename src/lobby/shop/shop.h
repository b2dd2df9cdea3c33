// The shop, which sells items for coins and emeralds, one category at a time. Opened by
// `Navigator::showShop`.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "lobby/navigator.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/shop/vip_subscriptions.h"

namespace lobby {

class Client;

class Shop {
 public:
  explicit Shop(Client& client);

  // `resume_caller` may be empty. It is called when the shop has closed and no subscription is pending.
  void showShop(ShopItemType category, const Navigator::Done& resume_caller);
  void activateCategory(ShopItemType category);

  // For players who have bought a package of the last category, since each one is only sold once
  void removePackage(const std::string& package);
  void leaveForDeck();  // replaces the shop by the deck editor

 private:
  void handleCategoryClicks(const std::shared_ptr<ShopItemType>& last_category);
  void fillShop(ShopItemType category);
  bool isForSubscriptions(ShopItemType category) const;
  void showSubscriptions();
  const ItemIds& itemsOf(ShopItemType category) const;
  std::optional<double> vipEnd();

  Client& client_;
  VipSubscriptions subscriptions_{client_};
  ItemIds packages_;  // what the last category offers to the player
};

}  // namespace lobby
