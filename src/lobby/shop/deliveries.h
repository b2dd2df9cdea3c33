// Delivers what the server has credited, such as purchases and rewards for videos. The server sends each
// transaction again until the client confirms it, so the same one may arrive several times.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "lobby/shop/credited_goods.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class GameSession;

class Deliveries {
 public:
  using Callback = std::function<void()>;
  // `on_confirmed` gets the server's answer to each confirmation. It may contain the next transaction.
  Deliveries(Client& client, std::function<void(const runtime::Record& answer)> on_confirmed);

  // Both add the goods to the player's data at once. The first one also shows them at once, followed by those
  // that have arrived in the meantime, and then calls `on_close`. The second one waits until the player has
  // nothing else to do.
  void deliver(const runtime::Record& txn, const Callback& on_close);
  void deliverWhenFree(const runtime::Record& txn);

 private:
  std::optional<CreditedGoods> addToPlayer(const runtime::Record& txn);
  void confirm(const std::string& id);
  void show(const CreditedGoods& goods, const Callback& on_close);
  void showNext(const Callback& on_close);
  void showQueueWhenFree();

  // What the server has credited since the login
  struct Credited {
    std::weak_ptr<GameSession> session;
    std::set<std::string> ids = {};        // of the transactions
    std::deque<CreditedGoods> queue = {};  // goods that the player has received, but not seen yet
    bool is_showing = false;
  };

  Client& client_;
  const std::function<void(const runtime::Record& answer)> on_confirmed_;
  Credited credited_;
};

}  // namespace lobby
