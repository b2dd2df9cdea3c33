// The shop, which sells items for coins and emeralds, one category at a time. Opened by
// `Navigator::showShop`.
#pragma once

#include <memory>
#include <optional>
#include <set>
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
  void activateCategory(ShopItemType category);  // opens this category

  // For players who have bought a package of the last category, since each one is only sold once
  void removePackage(const std::string& package);
  void leaveForDeck();  // replaces the shop by the deck editor

  // An item is wanted until the player pays for it or gives it up. Purchases that wait for more coins or
  // emeralds check this, because the player may buy the same item by hand meanwhile.
  void addWanted(const std::string& item) { wanted_items_.insert(item); }
  // Returns false if the item wasn't wanted any more.
  bool removeWanted(const std::string& item) { return wanted_items_.erase(item) > 0; }

 private:
  // From opening the shop until it closes. The player can open it again from a screen above it.
  struct Visit {
    ShopItemType category;  // the one chosen last
    bool had_lesson_card;   // whether the player already owned the card that is bought in a lesson
  };
  void handleCategoryClicks(const std::shared_ptr<Visit>& visit);
  void fill(const Visit& visit);
  void onOpen(const Visit& visit);
  bool hasFinishedLesson(const Visit& visit) const;

  enum class Subscriptions { request, show_known };
  void showCategory(ShopItemType category, Subscriptions subscriptions);
  void showItems(ShopItemType category);
  const ItemIds& itemsOf(ShopItemType category) const;
  std::optional<double> vipEnd();

  Client& client_;
  VipSubscriptions subscriptions_{client_};
  ItemIds packages_;  // what the last category offers to the player
  std::set<std::string> wanted_items_;
};

}  // namespace lobby
