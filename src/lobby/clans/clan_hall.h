// The clan hall with the clan's buildings. The leader builds and upgrades them with coins from the treasury.
// Opened by `Navigator::showClanHall`.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "core/language.h"
#include "lobby/requests/requests.h"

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

  // Buildings, by their id, such as "bld_clanobelisk"
  InventoryBuilding* findBuilding(const std::string& sku) const;
  void refreshTreasuryBalance();
  void showMissingClanBuilding(const std::string& sku);
  void showClanBuilding(const InventoryBuilding& building, const Callback& on_enter);

  // Building and upgrading
  void purchase(const std::string& sku, std::uint32_t price);
  void upgrade(const std::string& sku, std::uint32_t price);
  using PaymentCallback = std::function<void(std::uint32_t coins_left)>;
  void payFromTreasury(const std::string& command, const std::string& sku, std::uint32_t price,
                       const core::Text& failure, const PaymentCallback& on_success);
  void showClanPurchaseConfirmation(std::uint32_t price,
                                    const std::function<void(const Requests::Price& agreed)>& on_confirmed);
  void onPurchased(const std::string& sku, std::uint32_t coins_left);
  void onUpgraded(const std::string& sku, std::uint32_t coins_left);

  Client& client_;
};

}  // namespace lobby
