// Purchases for money:
// 1. The device's store takes the payment and notifies the game server.
// 2. When the store has closed, the client asks the server for the transaction until it is there.
// 3. The caller gets the transaction, and lets it be delivered.
#pragma once

#include <functional>
#include <memory>

#include "lobby/shop/deliveries.h"
#include "platform/inapp_purchase.h"
#include "runtime/record.h"

namespace lobby {

class Client;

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

  Client& client_;
  std::shared_ptr<Purchase> purchase_;  // null if there is no purchase
  Deliveries deliveries_;
};

}  // namespace lobby
