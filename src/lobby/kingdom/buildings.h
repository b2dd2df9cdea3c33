// Building, upgrading and speeding up the kingdom's buildings. Opened by `Navigator::showBuilding`,
// `showMissingBuilding` and `speedUpBuilding`.
#pragma once

#include <functional>
#include <string>

#include "lobby/navigator.h"
#include "lobby/requests/requests.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class Home;
class InventoryBuilding;
struct ShopPricelistEntry;

class Buildings {
 public:
  Buildings(Client& client, Home& home);

 private:
  // A building, an upgrade, or the end of its wait
  struct Purchase {
    const char* command;     // of the request, whose parameter is the building's type
    const char* result_key;  // only in the answer if the purchase was made
    std::uint32_t price, currency;
    BankEvents events;  // for analytics: whether a player who was short of emeralds has bought some
  };
  using BoughtCallback = std::function<void(const Requests::Price& paid, const runtime::RecordPtr& answer)>;
  void purchase(const std::string& type, const Purchase& order, const BoughtCallback& on_bought,
                const Navigator::Done& on_failure = {});

  void showMissingBuilding(const std::string& type, const Navigator::Done& on_close);
  void fillOffer(const std::string& type);
  void build(const std::string& type, const ShopPricelistEntry& price, const Navigator::Done& on_close);
  void addBuilding(const std::string& type, const Requests::Price& paid, const runtime::Record& answer);

  void showBuilding(const std::string& type, const std::function<void()>& on_enter);
  void upgrade(const std::string& type, std::uint32_t price);
  void onUpgradeStarted(const std::string& type, const Requests::Price& paid,
                        const runtime::RecordPtr& answer);
  void showUpgradeStart(const InventoryBuilding& building, double end, const std::function<void()>& on_close);
  void speedUp(const std::string& type);
  void onSpedUp(const std::string& type, const Requests::Price& paid, const runtime::Record& answer);

  Client& client_;
  Home& home_;
};

}  // namespace lobby
