// The clan hall: its buildings, which the leader builds, and the treasury that pays for them. Opened by
// `Navigator::showClanHall` and `Navigator::showClanTreasury`.
#pragma once

#include <functional>
#include <string>

#include "lobby/purchases.h"
#include "runtime/done.h"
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
  using PayCallback = std::function<void(const Requests::Price& agreed)>;
  void ifTreasuryCanPay(std::uint32_t price, const PayCallback& pay, const Callback& on_refused);
  void showClanPurchaseConfirmation(std::uint32_t price, const Purchases::Callback& callback);

  // The treasury
  void showClanTreasury(const runtime::Done& on_close);
  void openTreasury(const runtime::Done& on_close);
  void fillTreasury();
  void updateTreasury();                                 // once a frame
  void donate(std::uint32_t pack, std::uint32_t price);  // `pack` is the index of one of the screen's offers
  void onDonated(std::uint32_t coins, const runtime::Record& answer);
  void showTreasuryBonus(std::uint32_t coins);
  void collectPendingHonor();

  Client& client_;
};

}  // namespace lobby
