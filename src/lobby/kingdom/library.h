// The library sells rare things for ancient scrolls. Opened by `Navigator::showLibrary`.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>

#include "platform/metric.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Library {
 public:
  explicit Library(Client& client);

 private:
  // What the library sells, by slot on the screen and by the index in requests
  enum class Good : std::uint32_t { health, tome, rune, black_card };
  static constexpr Good goods[]{Good::health, Good::tome, Good::rune, Good::black_card};

  void showLibrary();
  std::string explanationOf(Good good) const;
  std::string explanationWithBalance(std::string_view resource) const;
  void buy(Good good);
  void updateScrolls();
  void callPurchase(Good good, std::function<void(const runtime::Record& answer)> on_bought);
  void buyHealth();
  void buyResource(Good good, std::string_view resource, platform::Metric::Id event);
  void buyBlackCard();
  void showBlackCard(const std::string& id, std::uint32_t scrolls_for_copies);

  Client& client_;
  std::set<std::string_view> explained_resources_;  // in this visit to the library
};

}  // namespace lobby
