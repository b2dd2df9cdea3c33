// The library sells rare things for ancient scrolls. Opened by `Navigator::showLibrary`.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class Library {
 public:
  explicit Library(Client& client);

 private:
  void showLibrary();
  void explainGoods();
  void handlePurchases();
  void updateScrolls();
  void callPurchase(std::uint32_t sku_idx, std::function<void(const runtime::Record& answer)> on_bought);
  void buyHealth();
  void buyTomeOrRune(std::uint32_t sku_idx);
  void buyBlackCard();
  void showBlackCard(const std::string& id, std::uint32_t scrolls_for_copies);

  Client& client_;
  std::array<bool, 4> bought_in_this_visit_{};  // by the index of the goods
};

}  // namespace lobby
