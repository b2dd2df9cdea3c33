// The lottery: tickets, and the prizes that they win.
#pragma once

#include <functional>
#include <string>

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
  void fill();
  void showCard(const InventoryItem& card, std::function<void()> on_close);
  void buyTickets(const std::function<void()>& on_end);
  void spin();
  void take(const runtime::Record& answer);
  void showPrize(const runtime::RecordPtr& answer);
  void showWonCard(const std::string& id, const std::function<void()>& on_close);

  Client& client_;
  StorePurchases& store_;
  runtime::RecordPtr answer_;  // the last answer; the next ticket can win its "slots"
  runtime::Listener renewed_;
};

}  // namespace lobby
