// The clan hall with the clan's buildings. The leader builds and upgrades them with coins from the treasury.
// Opened by `Navigator::showClanHall`.
#pragma once

#include <functional>
#include <string>

#include "lobby/purchases.h"
#include "runtime/record.h"

namespace lobby {

class Clan;
class Client;
class InventoryBuilding;

class ClanHall {
 public:
  explicit ClanHall(Client& client);

 private:
  using Callback = std::function<void()>;

  void showClanhall();
  void openHall();
  void handleClicks();
  void handleBuildingClicks();
  void showShop();
  void fetchClanAgain(const std::function<void(const Clan&)>& on_fetched);
  void showWars(const Clan& clan);
  void updateScreen();  // once a frame

  // Buildings
  InventoryBuilding* findBuilding(const std::string& sku) const;
  void refreshTreasuryBalance();
  void offerToBuild(const std::string& sku);
  void showMissingClanBuilding(const std::string& sku, Callback on_close);
  void purchase(const std::string& sku, std::uint32_t price, const Callback& on_close);
  void onPurchaseAnswer(const std::string& sku, const runtime::Record& answer, const Callback& on_close);
  void showClanBuilding(const InventoryBuilding& building, const Callback& on_enter);
  void upgrade(const std::string& sku, std::uint32_t price);
  void onUpgradeAnswer(const std::string& sku, const runtime::Record& answer);
  void showClanPurchaseConfirmation(std::uint32_t price, const Purchases::Callback& callback);

  Client& client_;
};

}  // namespace lobby
