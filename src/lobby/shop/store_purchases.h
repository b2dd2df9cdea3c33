// Purchases for money. The device's store takes the payment and notifies the game server. The client asks the
// server for the items, and adds them itself.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "lobby/shop/credited_goods.h"
#include "net/bayeux_server_backend.h"
#include "platform/inapp_purchase.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class GameSession;

// For things that the player has already paid for: repeats the request every 2 s until there is an answer,
// while the session lasts.
void requestUntilAnswered(Client& client, const std::string& cmd, runtime::Record params,
                          net::AnswerCallback on_answer);

class StorePurchases {
 public:
  using Callback = std::function<void()>;
  // Called with a transaction that the server has credited, to be passed to
  // applyAndShowInappTransactionResult. `txn` is null if nothing was bought, or if the player has been
  // notified that the items will come later.
  using ResultCallback = std::function<void(const runtime::RecordPtr& txn)>;
  explicit StorePurchases(Client& client);
  ~StorePurchases();

  // Opens the device's store. Only one purchase can run at a time. Input is blocked until the store has
  // reported the outcome. If the device's store doesn't report cancelled purchases, input isn't blocked, and
  // the next purchase ends the previous one.
  void inappPurchase(const platform::InappSKU& sku, ResultCallback on_result);
  // For anything that isn't a purchase but is credited like one, such as a watched video. `initiate_txn_fn`
  // starts it, and calls done(true) if the server will credit something.
  using StoreCallback = std::function<void(bool credited)>;
  using Initiate = std::function<void(StoreCallback done)>;
  void modalPollPendingTransactions(ResultCallback on_result, const Initiate& initiate_txn_fn);

  // Adds the items at once, confirms their arrival to the server, and shows them one after another. If the
  // server has more transactions, they follow.
  void applyAndShowInappTransactionResult(const runtime::RecordPtr& txn, Callback on_close);
  // Applies and shows the transaction that an answer of the server may contain. Does nothing during a
  // purchase, which asks for its transaction itself.
  void receiveTransaction(const runtime::Record& answer);

 private:
  class Purchase;
  void orderAndOpenStore(const platform::InappSKU& sku, StoreCallback on_closed);
  void openStore(const platform::InappSKU& sku, const runtime::Record& order, StoreCallback on_closed);
  platform::InappPurchaseAttachment attachmentFor(const platform::InappSKU& sku,
                                                  const runtime::Record& order) const;

  std::optional<CreditedGoods> apply(const runtime::Record& txn);
  void confirm(const std::string& id);
  void show(const CreditedGoods& goods, const Callback& on_close);
  void showNext(const Callback& on_close);
  void showQueueWhenFree();

  // What the server has credited since the login
  struct Deliveries {
    std::weak_ptr<GameSession> session;
    std::set<std::string> ids = {};        // of the transactions
    std::deque<CreditedGoods> queue = {};  // goods that the player has received, but not seen yet
    bool is_showing = false;
  };

  Client& client_;
  std::shared_ptr<Purchase> purchase_;  // null if there is no purchase
  Deliveries deliveries_;
};

}  // namespace lobby
