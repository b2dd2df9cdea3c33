// The clan hall: its buildings, which the leader builds, and the treasury that pays for them.
#pragma once

#include <functional>
#include <string>

#include "lobby/purchases.h"
#include "runtime/done.h"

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
  void wire();
  void showWars(const Clan& clan);
  void tick();

  // Buildings
  void refreshTreasury();
  void showMissingClanBuilding(const std::string& sku, Callback on_close);
  void purchase(const std::string& sku, const Requests::Price& price, const Callback& on_close);
  void showClanBuilding(const InventoryBuilding& building, const Callback& on_enter);
  void upgrade(const std::string& sku, std::uint32_t price);
  // Checks whether the treasury can pay the price. If not, the player is notified before the callback.
  void showClanPurchaseConfirmation(std::uint32_t price, Purchases::Callback callback);

  // The treasury
  void showClanTreasury(const runtime::Done& on_close);
  void donate(std::uint32_t pack, std::uint32_t price);
  void collectPendingHonor();

  Client& client_;
};

}  // namespace lobby
