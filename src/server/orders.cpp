#include "server/orders.h"

#include <nlohmann/json.hpp>

#include "runtime/crypto.h"
#include "server/game.h"
#include "server/products.h"

using runtime::member, runtime::Record, runtime::toText;

namespace server {

// The player's record lists the open orders. The table of payments contains whether each was paid.

// The transaction's key in the table of payments, which also contains the payments themselves
static std::string keyOfTransaction(const std::string& txn) { return "order " + txn; }

Record openOrder(Game& game, Player& player, const std::string& product) {
  static constexpr std::size_t mostOpen = 10;
  rejectUnless(findProduct(game.rules, product).isForSale(), "no such product");
  const std::string txn = runtime::randomHexDigits();
  const std::string order = runtime::randomHexDigits();

  Record& openOrders = player.record["orders"];  // oldest first
  openOrders.push_back({{"txn", txn}, {"product", product}});
  if (openOrders.size() > mostOpen) {  // deletes the oldest one
    const std::string oldest = toText(openOrders[0]["txn"]);
    game.database.remove(Database::Table::payments, keyOfTransaction(oldest));
    openOrders.erase(0);
  }
  game.database.save(Database::Table::payments, keyOfTransaction(txn), {{"order", order}, {"paid", false}});
  return {{"txn_id", txn}, {"order_id", order}};
}

bool isPaid(Game& game, const std::string& txn, const std::string& order) {
  const auto saved = game.database.find(Database::Table::payments, keyOfTransaction(txn));
  if (!saved) return false;
  return (*saved)["order"] == order && (*saved)["paid"] == true;
}

// Saves that an order was paid, so that `isPaid` returns true for it.
static void markAsPaid(Game& game, const std::string& txn) {
  const std::string key = keyOfTransaction(txn);
  std::optional<Record> saved = game.database.find(Database::Table::payments, key);
  if (!saved) return;
  (*saved)["paid"] = true;
  game.database.save(Database::Table::payments, key, *saved);
}

void closeOrder(Game& game, Player& player, const std::string& product) {
  if (member(player.record, "orders").empty()) return;
  Record& openOrders = player.record["orders"];  // oldest first
  // The payment is for the latest order of this product, since earlier ones may have been cancelled.
  for (std::size_t end = openOrders.size(); end > 0; --end) {
    const std::size_t index = end - 1;
    const Record& order = openOrders[index];
    if (order["product"] != product) continue;
    markAsPaid(game, toText(order["txn"]));
    openOrders.erase(index);
    return;
  }
}

}  // namespace server
