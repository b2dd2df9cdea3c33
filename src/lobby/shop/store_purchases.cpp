#include "lobby/shop/store_purchases.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "gui/progress_wheel_widget.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/shop/paid_requests.h"
#include "lobby/start/device_alert.h"
#include "runtime/shape.h"

namespace lobby {

using gui::LAYER;
using platform::InappPlatformCapabilities;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// Darkens the game and shows a turning wheel, as long as this object exists.
class WaitingWheel {
 public:
  explicit WaitingWheel(Client& client)
      : client_(client),
        wheel_(std::make_shared<gui::ProgressWheelWidget>(client.application, /*radius=*/32,
                                                          /*inner_radius=*/16)) {
    client.gui.displayList.insert(*tint_, LAYER::GUI_OVERLAY + 1);
    client.gui.displayList.insert(*wheel_, LAYER::GUI_OVERLAY + 2);
    layout();
    resize_listener_ = client.application.stage.resized.add([this] { layout(); });
  }
  ~WaitingWheel() {
    client_.gui.displayList.remove(*tint_);
    client_.gui.displayList.remove(*wheel_);
  }
  WaitingWheel(const WaitingWheel&) = delete;

 private:
  void layout() {
    const double width = client_.application.stage.stageWidth();
    const double height = client_.application.stage.stageHeight();
    constexpr runtime::Rgb dark_blue = 0x000080;
    tint_->clear();
    tint_->rectangle({0, 0, width, height}, dark_blue, /*alpha=*/0.45);
    wheel_->setPosition({width / 2, height / 2});
  }

  Client& client_;
  const std::shared_ptr<runtime::Shape> tint_ = std::make_shared<runtime::Shape>();
  const std::shared_ptr<gui::ProgressWheelWidget> wheel_;
  runtime::Listener resize_listener_;
};

// One purchase, from opening the store until the server has credited it
class StorePurchases::Purchase : public std::enable_shared_from_this<Purchase> {
 public:
  Purchase(StorePurchases& owner, ResultCallback on_result)
      : owner_(owner),
        client_(owner.client_),
        session_(client_.session),
        on_result_(std::move(on_result)),
        // Only if the store reports cancelled purchases. Otherwise the game might stay blocked.
        blocks_game_(client_.store.inappCapabilities() & InappPlatformCapabilities::HAS_CANCEL_NOTIFICATION) {
    onFrame();
    frame_listener_ = client_.application.stage.frame.add([this](double) { onFrame(); });
  }

  void onStoreOpened() { was_store_opened_ = true; }
  // Whether the player may have cancelled the purchase without a report by the store. Once the store has
  // answered, this is false, even if the payment is still being checked.
  bool mayBeCancelled() const {
    return was_store_opened_ && !blocks_game_ && client_.store.isPurchasePending();
  }

  // Called when the store has closed. If the server will credit the purchase, waits for its transaction.
  void onStoreClosed(bool credited) {
    if (!credited) return finish(nullptr);
    if (blocks_game_) waiting_wheel_.emplace(client_);
    pollTransaction(/*attempt=*/0);
  }

 private:
  // Called in every frame. If the session ends, the purchase ends too, and the items are credited at the next
  // login.
  void onFrame() {
    const bool has_new_session = client_.session != session_.lock();
    // This notice explains to the player why the session is over.
    const Dialog_FatalMsgBox& fatal_notice = client_.dialogs.get<Dialog_FatalMsgBox>();
    if (has_new_session || client_.frame.isOpen(fatal_notice)) {
      end();  // without a result, since the views that wait for it are closed
    } else {
      updateInputBlock();
    }
  }

  // Unblocks the game and allows the next purchase. This object is destroyed after this turn of the loop.
  void end() {
    client_.application.destroyLater(std::exchange(owner_.purchase_, nullptr));
    frame_listener_.remove();
    input_block_.reset();
    waiting_wheel_.reset();
  }

  // Blocks all input, except for the store's own alert.
  void updateInputBlock() {
    const runtime::Stage& stage = client_.application.stage;
    const bool blocks_input = blocks_game_ && !DeviceAlert::isOpen(stage);
    if (!blocks_input) {
      input_block_.reset();
    } else if (!input_block_) {
      input_block_ = stage.blockInput();
    }
  }

  // Asks the server whether it has credited the purchase. `attempt` counts from 0.
  void pollTransaction(int attempt) {
    const std::weak_ptr<Purchase> self = weak_from_this();
    const auto on_answer = [self, attempt](const RecordPtr& answer) {
      const std::shared_ptr<Purchase> purchase = self.lock();
      if (purchase) purchase->onPolled(attempt, answer);
    };
    requestOnce(client_, "user.poll_pending_transactions", Record::object(), on_answer);
  }

  // Finishes the purchase if the server has credited it. Otherwise asks again after a while.
  void onPolled(int attempt, const RecordPtr& answer) {
    const bool is_over = owner_.purchase_.get() != this;
    if (is_over) return;
    const bool is_credited = answer && answer->contains("inapp_txn");
    if (is_credited) {
      const Record& txn = (*answer)["inapp_txn"];
      return finish(runtime::share(Record(txn)));
    }

    constexpr int last_attempt = 5;
    if (attempt == last_attempt) return postpone();
    const std::weak_ptr<Purchase> self = weak_from_this();
    const auto poll_again = [self, attempt] {
      const std::shared_ptr<Purchase> purchase = self.lock();
      if (purchase) purchase->pollTransaction(attempt + 1);
    };
    const double delay = 1 + 0.5 * attempt;  // seconds
    client_.loop.task.event(delay, poll_again);
  }

  // Notifies the player that the items will come later.
  void postpone() {
    end();
    client_.requests.renewSession();  // the items may have been credited just now
    const std::string_view message = client_.language.tr(
        "Чуточку терпения, ваша транзакция еще в обработке. Можно перезайти в приложение через "
        "некоторое время.",
        "Your purchase is still being processed. If nothing happens, restart the game in a minute.");
    const auto on_read = [on_result = on_result_] { on_result(nullptr); };
    client_.messages.showNoticeBox(client_.language.tr("ОБРАБОТКА...", "PROCESSING..."), message, on_read);
  }

  // `txn` is null if nothing was bought.
  void finish(const RecordPtr& txn) {
    end();
    if (!txn) client_.requests.renewSession();  // fetches items that were credited during this purchase
    on_result_(txn);
  }

  StorePurchases& owner_;
  Client& client_;
  const std::weak_ptr<GameSession> session_;
  ResultCallback on_result_;
  const bool blocks_game_;         // whether the player has to wait for the end of the purchase
  bool was_store_opened_ = false;  // for this purchase
  std::shared_ptr<void> input_block_;
  std::optional<WaitingWheel> waiting_wheel_;  // shown once the store has closed
  runtime::Listener frame_listener_;
};

StorePurchases::StorePurchases(Client& client)
    : client_(client), deliveries_(client, [this](const Record& answer) { receiveTransaction(answer); }) {}
StorePurchases::~StorePurchases() = default;

void StorePurchases::inappPurchase(const platform::InappSKU& sku, ResultCallback on_result) {
  const bool needs_order = client_.store.inappCapabilities() & InappPlatformCapabilities::REQUIRES_BOOTSTRAP;
  const auto begin_purchase = [this, sku, needs_order](const StoreCallback& on_closed) {
    if (needs_order) {
      orderAndOpenStore(sku, on_closed);
    } else {
      openStore(sku, /*order=*/Record::object(), on_closed);
    }
  };
  modalPollPendingTransactions(std::move(on_result), begin_purchase);
}

// For stores whose purchases have to be prepared by the server
void StorePurchases::orderAndOpenStore(const platform::InappSKU& sku, StoreCallback on_closed) {
  const auto on_answer = [this, sku, on_closed](const RecordPtr& answer) {
    const bool is_prepared = answer && !member(*answer, "txn_id").is_null();
    if (is_prepared) {
      openStore(sku, /*order=*/*answer, on_closed);
    } else {
      on_closed(/*credited=*/false);
    }
  };
  requestOnce(client_, "payment.bootstrap", {{"sku_id", sku.id}, {"ui_lang", client_.language.code()}},
              on_answer);
}

// `order` is the server's answer if it has prepared the purchase, otherwise empty.
void StorePurchases::openStore(const platform::InappSKU& sku, const Record& order, StoreCallback on_closed) {
  const auto on_receipt = [on_closed](const Record& receipt) {
    // `false` means that nothing was bought, `true` a purchase for which the store has sent no receipt.
    const bool is_bought = receipt != Record(false);
    on_closed(/*credited=*/is_bought);
  };
  const platform::InappPurchaseAttachment attachment = attachmentFor(sku, order);
  if (purchase_) purchase_->onStoreOpened();
  client_.store.purchaseItem(on_receipt, sku, attachment);
}

// Returns what the store passes on to the server, so that it knows who has bought what.
platform::InappPurchaseAttachment StorePurchases::attachmentFor(const platform::InappSKU& sku,
                                                                const Record& order) const {
  const User& user = client_.session->user;
  const std::uint32_t login_platform = client_.launcher.currentAccount()->login_api->loginPlatform();
  platform::InappPurchaseAttachment attachment;
  attachment.cohort = user.cohort();
  attachment.price_tier = user.purchasePowerTier();
  attachment.encoded_payload = platform::InappPurchaseAttachment::MakePayload(
      login_platform, client_.session->user_profile.uid, sku.currency_code, sku.price_x100());
  const Record& order_id = member(order, "order_id");
  const Record& txn_id = member(order, "txn_id");
  if (!order_id.is_null()) attachment.order_id = toText(order_id);
  if (!txn_id.is_null()) attachment.txn_id = toText(txn_id);
  return attachment;
}

// Opens the store or shows a video. After that, asks the server for what was credited.
void StorePurchases::modalPollPendingTransactions(ResultCallback on_result, const Initiate& initiate_txn_fn) {
  // Some stores don't report that the player has cancelled the previous purchase. So it is ended here.
  if (purchase_ && purchase_->mayBeCancelled()) purchase_->onStoreClosed(/*credited=*/false);
  if (purchase_) return on_result(nullptr);  // only one can run at a time

  purchase_ = std::make_shared<Purchase>(*this, std::move(on_result));
  const std::weak_ptr<Purchase> started_purchase = purchase_;
  const auto on_store_closed = [this, started_purchase](bool credited) {
    const std::shared_ptr<Purchase> purchase = started_purchase.lock();
    const bool is_running = purchase && purchase == purchase_;
    if (is_running) purchase->onStoreClosed(credited);  // polls the server if something was credited
  };
  initiate_txn_fn(on_store_closed);
}

// Transactions

void StorePurchases::applyAndShowInappTransactionResult(const RecordPtr& txn, Callback on_close) {
  deliveries_.deliver(*txn, on_close);
}

void StorePurchases::receiveTransaction(const Record& answer) {
  const Record& txn = member(answer, "inapp_txn");
  const bool is_purchase_running = purchase_ != nullptr;  // it asks for its transaction itself
  if (txn.is_object() && !is_purchase_running) deliveries_.deliverWhenFree(txn);
}

}  // namespace lobby
