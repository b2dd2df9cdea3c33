// The lottery: tickets, and the prizes that they win. Opened by `Navigator::showLottery`.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "lobby/screens/dialog_lottery.h"
#include "runtime/record.h"
#include "runtime/signal.h"

namespace platform {
struct InappSKU;
}

namespace lobby {

class Client;
class InventoryItem;
class StorePurchases;

class Lottery {
 public:
  Lottery(Client& client, StorePurchases& store);

  void showLottery();

 private:
  void openWheel();
  void fillWheel();
  void showCard(const InventoryItem& card, std::function<void()> on_close);
  void buyTickets(const std::function<void()>& on_end);
  void spin();
  std::optional<runtime::Record> unansweredSpin() const;
  void onSpun(const runtime::RecordPtr& answer);
  void offerTickets(std::uint32_t spin_price);
  void creditPrize(const runtime::Record& answer);
  void creditCard(const std::string& id);
  void showPrize(const runtime::Record& answer);
  void showWonCard(const std::string& id, std::uint32_t scrolls);

  Client& client_;
  StorePurchases& store_;
  std::vector<LotterySlot> next_prizes_;  // of the next spin
  bool is_wheel_turning_ = false;
  runtime::Listener renewal_listener_;
};

}  // namespace lobby
