// Purchases for money. The device's store takes the payment and notifies the game server. The client asks the
// server for the items, and adds them itself.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "net/bayeux_server_backend.h"
#include "platform/inapp_purchase.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class GameSession;
struct InventoryUnitCardSKU;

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
  using Initiate = std::function<void(std::function<void(bool credited)> done)>;
  // For anything that isn't a purchase but is credited like one, such as a watched video. `initiate_txn_fn`
  // starts it, and calls done(true) if the server will credit something.
  void modalPollPendingTransactions(ResultCallback on_result, const Initiate& initiate_txn_fn) {
    runPurchase(initiate_txn_fn, std::move(on_result));
  }

  // Adds the items at once, confirms their arrival to the server, and shows them one after another. If the
  // server has more transactions, they follow.
  void applyAndShowInappTransactionResult(const runtime::RecordPtr& txn, Callback on_close);
  // Applies and shows the transaction that an answer of the server may contain. Does nothing during a
  // purchase, which asks for its transaction itself.
  void receiveTransaction(const runtime::Record& answer);

 private:
  class Purchase;
  // `credited` is false if nothing was bought.
  using StoreCallback = std::function<void(bool credited)>;
  void runPurchase(const Initiate& begin, ResultCallback on_result);
  void orderAndOpenStore(const platform::InappSKU& sku, StoreCallback on_closed);
  void openStore(const platform::InappSKU& sku, const runtime::Record& order, StoreCallback on_closed);
  platform::InappPurchaseAttachment attachmentFor(const platform::InappSKU& sku,
                                                  const runtime::Record& order) const;

  void forgetPreviousSession();
  bool apply(const runtime::Record& txn);
  void addItems(const runtime::Record& txn);
  void addEmeraldPackage(const runtime::Record& txn);
  void addStarterPack(const runtime::Record& txn);
  void addVideoRewards(const runtime::Record& txn);
  void addGift(const runtime::Record& txn);
  void confirm(const std::string& id);
  void showQueueWhenFree();

  void show(const runtime::RecordPtr& txn, const Callback& on_close);
  void showNext(const Callback& on_close);
  void checkStarterpack(const runtime::Record& txn, const Callback& next);
  void checkLotteryTickets(const runtime::Record& txn, const Callback& next);
  void checkEmeraldPackage(const runtime::Record& txn, const Callback& next);
  void showGift(const runtime::Record& txn, const Callback& next);
  void showGiftCard(const runtime::Record& txn, const InventoryUnitCardSKU& card, const Callback& next);
  void checkRewardedVideo(const runtime::Record& txn, const Callback& next, std::size_t first_reward = 0);
  void checkRaidTrials(const runtime::Record& txn, const Callback& next);

  Client& client_;
  std::shared_ptr<Purchase> purchase_;         // null if there is no purchase
  std::weak_ptr<GameSession> session_;         // the session of the three members below
  std::set<std::string> applied_ids_;          // of transactions
  std::deque<runtime::RecordPtr> show_queue_;  // transactions that were applied, but not shown yet
  bool is_showing_transaction_ = false;
};

}  // namespace lobby
