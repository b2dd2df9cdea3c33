// Building, upgrading and speeding up the kingdom's buildings. Opened by `Navigator::showBuilding`,
// `showMissingBuilding` and `speedUpBuilding`.
#pragma once

#include <functional>
#include <string>

#include "lobby/navigator.h"
#include "lobby/requests.h"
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
  void showMissingBuilding(const std::string& type, const Navigator::Done& on_close);
  void fillOffer(const std::string& type);
  void confirmBuilding(const std::string& type, const ShopPricelistEntry& price,
                       const Navigator::Done& on_close);
  void build(const std::string& type, const Requests::Price& price, const Navigator::Done& on_close);
  void addBuilding(const std::string& type, const Requests::Price& price, const runtime::Record& answer);

  void showBuilding(const std::string& type, const std::function<void()>& on_enter);
  void confirmUpgrade(const std::string& type, std::uint32_t price);
  void upgrade(const std::string& type, const Requests::Price& price);
  void onUpgradeStarted(const std::string& type, const Requests::Price& price,
                        const runtime::RecordPtr& answer);
  void showUpgradeStart(const InventoryBuilding& building, double end, const std::function<void()>& on_close);
  void speedUp(const std::string& type);
  void requestSpeedUp(const std::string& type, const Requests::Price& price);
  void onSpedUp(const std::string& type, const Requests::Price& price, const runtime::Record& answer);

  Client& client_;
  Home& home_;
};

}  // namespace lobby
