#include "lobby/shop/store_purchases.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "core/formats.h"
#include "gui/progress_wheel_widget.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/device_alert.h"
#include "lobby/dialogs/dialog_lootbox_result.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace lobby {

using gui::LAYER;
using platform::InappPlatformCapabilities, platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

static constexpr char poll_transactions[] = "user.poll_pending_transactions";

namespace {

struct VideoReward {
  const char *field, *resource;
  Metric::Id event;
  core::Text text;
};
constexpr VideoReward video_rewards[] = {
    {"rv_emeralds",
     ResourceType::EMERALDS,
     Metric::TOTAL_REWARDS_HARDCURRENCY_GAINED,
     {"Спасибо за просмотр! Ваши изумруды:", "Thanks for watching! Your emeralds:"}},
    {"rv_catalysts",
     ResourceType::CATALYSTS,
     Metric::TOTAL_REWARDS_CATALYSTS_GAINED,
     {"Спасибо за просмотр! Ваши катализаторы:", "Thanks for watching! Your catalysts:"}},
    {"rv_scrolls",
     ResourceType::SCROLLS,
     Metric::TOTAL_REWARDS_SCROLLS_GAINED,
     {"Спасибо за просмотр! Ваши древние свитки:", "Thanks for watching! Your ancient scrolls:"}},
    {"rv_coins",
     ResourceType::COINS,
     Metric::TOTAL_REWARDS_SOFTCURRENCY_GAINED,
     {"Спасибо за просмотр! Ваши монеты:", "Thanks for watching! Your coins:"}}};

}  // namespace

// Sends a request once. The callback gets null if the connection is broken.
static void requestOnce(Client& client, const std::string& cmd, Record params,
                        const net::AnswerCallback& on_answer) {
  net::SentRequest request = client.server.Request(cmd, std::move(params), on_answer);
  if (request.sent()) return;
  request.ignoreAnswer();  // otherwise `on_answer` could be called twice
  on_answer(nullptr);
}

void requestUntilAnswered(Client& client, const std::string& cmd, Record params,
                          net::AnswerCallback on_answer) {
  const std::weak_ptr<GameSession> session = client.session;
  const auto try_again = [&client, session, cmd, params, on_answer] {
    const bool is_session_over = client.session != session.lock();
    if (!is_session_over) requestUntilAnswered(client, cmd, params, on_answer);
  };
  const auto on_attempt = [&client, session, on_answer, try_again](const RecordPtr& answer) {
    const bool is_session_over = client.session != session.lock();
    if (is_session_over) return;
    if (answer) return on_answer(answer);
    constexpr double seconds_between_attempts = 2;
    client.loop.task.event(seconds_between_attempts, try_again);
  };
  requestOnce(client, cmd, params, on_attempt);
}

// One purchase, from opening the store until the server has credited it
class StorePurchases::Purchase : public std::enable_shared_from_this<Purchase> {
 public:
  Purchase(StorePurchases& owner, ResultCallback on_result)
      : owner_(owner),
        client_(owner.client_),
        session_(client_.session),
        on_result_(std::move(on_result)),
        // Only if the store reports cancelled purchases. Otherwise the game might stay blocked.
        blocks_game_(client_.device.inappCapabilities() &
                     InappPlatformCapabilities::HAS_CANCEL_NOTIFICATION) {
    onFrame();
    frame_listener_ = client_.application.stage.frame.add([this](double) { onFrame(); });
  }
  ~Purchase() {
    // These are only left if the session has ended while the player was waiting.
    gui::DisplayPriorityList& visible_objects = client_.gui.displayList;
    if (tint_ && visible_objects.has(*tint_)) visible_objects.remove(*tint_);
    if (wheel_ && visible_objects.has(*wheel_)) visible_objects.remove(*wheel_);
  }

  void onStoreOpened() { was_store_opened_ = true; }
  // Whether the player may have cancelled the purchase without a report by the store. Once the store has
  // answered, this is false, even if the payment is still being checked.
  bool mayBeCancelled() const { return was_store_opened_ && !blocks_game_ && client_.device.isStoreOpen(); }

  // Called when the store has closed. If the server will credit the purchase, waits for its transaction.
  void onStoreClosed(bool credited) {
    if (!credited) return end(nullptr);
    if (blocks_game_) showWaiting();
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
      allowNextPurchase();
    } else {
      updateInputBlock();
    }
  }

  // Ends this purchase for its owner, which destroys it after this turn of the loop.
  void allowNextPurchase() {
    client_.application.destroyLater(std::exchange(owner_.purchase_, nullptr));
    frame_listener_.remove();
    input_block_.reset();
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

  // Darkens the game and shows a turning wheel.
  void showWaiting() {
    tint_ = std::make_shared<runtime::Shape>();
    wheel_ =
        std::make_shared<gui::ProgressWheelWidget>(client_.application, /*radius=*/32, /*inner_radius=*/16);
    client_.gui.displayList.insert(*tint_, LAYER::GUI_OVERLAY + 1);
    client_.gui.displayList.insert(*wheel_, LAYER::GUI_OVERLAY + 2);
    layout();
    resize_listener_ = client_.application.stage.resized.add([this] { layout(); });
  }

  void layout() {
    const double width = client_.application.stage.stageWidth();
    const double height = client_.application.stage.stageHeight();
    constexpr runtime::Rgb dark_blue = 0x000080;
    tint_->clear();
    tint_->rectangle({0, 0, width, height}, dark_blue, /*alpha=*/0.45);
    wheel_->setPosition({width / 2, height / 2});
  }

  // Asks the server whether it has credited the purchase. `attempt` counts from 0.
  void pollTransaction(int attempt) {
    const std::weak_ptr<Purchase> self = weak_from_this();
    const auto on_answer = [self, attempt](const RecordPtr& answer) {
      const std::shared_ptr<Purchase> purchase = self.lock();
      if (purchase) purchase->onPolled(attempt, answer);
    };
    requestOnce(client_, poll_transactions, Record::object(), on_answer);
  }

  // Ends the purchase if the server has credited it. Otherwise asks again after a while.
  void onPolled(int attempt, const RecordPtr& answer) {
    const bool is_over = owner_.purchase_.get() != this;
    if (is_over) return;
    const bool is_credited = answer && answer->contains("inapp_txn");
    if (is_credited) {
      const Record& txn = (*answer)["inapp_txn"];
      return end(runtime::share(Record(txn)));
    }

    constexpr int last_attempt = 5;
    if (attempt == last_attempt) return endUnfinished();
    const std::weak_ptr<Purchase> self = weak_from_this();
    const auto poll_again = [self, attempt] {
      const std::shared_ptr<Purchase> purchase = self.lock();
      if (purchase) purchase->pollTransaction(attempt + 1);
    };
    const double delay = 1 + 0.5 * attempt;  // seconds
    client_.loop.task.event(delay, poll_again);
  }

  // Notifies the player that the items will come later.
  void endUnfinished() {
    close();
    client_.requests.renewSession();  // the items may have been credited just now
    const std::string_view message = client_.language.tr(
        "Чуточку терпения, ваша транзакция еще в обработке. Можно перезайти в приложение через "
        "некоторое время.",
        "Your purchase is still being processed. If nothing happens, restart the game in a minute.");
    const auto on_read = [on_result = on_result_] { on_result(nullptr); };
    client_.requests.showNoticeBox(client_.language.tr("ОБРАБОТКА...", "PROCESSING..."), message, on_read);
  }

  // `txn` is null if nothing was bought.
  void end(const RecordPtr& txn) {
    close();
    if (!txn) client_.requests.renewSession();  // fetches items that were credited during this purchase
    on_result_(txn);
  }

  void close() {
    allowNextPurchase();
    const bool is_waiting_shown = tint_ != nullptr;
    if (!is_waiting_shown) return;
    client_.gui.displayList.remove(*tint_);
    client_.gui.displayList.remove(*wheel_);
    tint_.reset();
    wheel_.reset();
  }

  StorePurchases& owner_;
  Client& client_;
  const std::weak_ptr<GameSession> session_;
  ResultCallback on_result_;
  const bool blocks_game_;         // whether the player has to wait for the end of the purchase
  bool was_store_opened_ = false;  // for this purchase
  std::shared_ptr<void> input_block_;
  std::shared_ptr<runtime::Shape> tint_;
  std::shared_ptr<gui::ProgressWheelWidget> wheel_;
  runtime::Listener frame_listener_, resize_listener_;
};

StorePurchases::StorePurchases(Client& client) : client_(client) {}
StorePurchases::~StorePurchases() = default;

void StorePurchases::inappPurchase(const platform::InappSKU& sku, ResultCallback on_result) {
  const bool needs_order = client_.device.inappCapabilities() & InappPlatformCapabilities::REQUIRES_BOOTSTRAP;
  const auto begin_purchase = [this, sku, needs_order](const StoreCallback& on_closed) {
    if (needs_order) {
      orderAndOpenStore(sku, on_closed);
    } else {
      openStore(sku, /*order=*/Record::object(), on_closed);
    }
  };
  runPurchase(begin_purchase, std::move(on_result));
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
  client_.device.purchaseItem(on_receipt, sku, attachment);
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

// Calls `begin`, which opens the store or shows a video. After that, asks the server for what was credited.
void StorePurchases::runPurchase(const Initiate& begin, ResultCallback on_result) {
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
  begin(on_store_closed);
}

// Transactions

void StorePurchases::applyAndShowInappTransactionResult(const RecordPtr& txn, Callback on_close) {
  const bool is_new = apply(*txn);
  if (is_new) {
    show(txn, on_close);
  } else {
    on_close();
  }
}

// Adds the items to the player's data. Returns false if this has been done before, because the server repeats
// transactions until it receives the confirmation.
bool StorePurchases::apply(const Record& txn) {
  const bool is_new_session = client_.session != session_.lock();
  if (is_new_session) forgetPreviousSession();

  const std::string id = toText(member(txn, "id"));
  if (!id.empty()) {
    confirm(id);  // even if it is repeated, since the first confirmation may have got lost
    const bool is_new = !applied_ids_.contains(id);
    if (!is_new) return false;
    applied_ids_.insert(id);
  }
  addItems(txn);
  return true;
}

void StorePurchases::forgetPreviousSession() {
  session_ = client_.session;
  applied_ids_.clear();
  show_queue_.clear();
  is_showing_transaction_ = false;
}

// Adds everything that the transaction contains to the player's data.
void StorePurchases::addItems(const Record& txn) {
  // Players who have paid see fewer advertisements. Even the reward for a video counts as a payment.
  client_.session->login->last_donation_time = client_.loop.clock.now();
  const bool has_starter_pack = member(txn, "starterpack") == true;
  if (has_starter_pack) addStarterPack(txn);

  User& user = client_.session->user;
  const std::uint32_t tickets = toUnsigned(member(txn, "lottery_tickets"));
  user.adjustLotteryTickets(/*total=*/user.lotteryTickets() + tickets);
  addEmeraldPackage(txn);
  addVideoRewards(txn);
}

// Adds the emeralds, and the gift that comes with them. Does nothing if the transaction contains none.
void StorePurchases::addEmeraldPackage(const Record& txn) {
  const std::uint32_t emeralds = toUnsigned(member(txn, "pkg_emeralds"));
  if (emeralds == 0) return;
  client_.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PACKAGES_PURCHASED);
  client_.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PURCHASED, static_cast<std::int32_t>(emeralds));
  client_.session->user.increasePaidHardCurrency(emeralds);
  addGift(txn);
}

void StorePurchases::addStarterPack(const Record& txn) {
  User& user = client_.session->user;
  client_.track.CustomEvent(Metric::TOTAL_STARTERPACKS_PURCHASED);
  user.increasePaidSoftCurrency(toUnsigned(member(txn, "starterpack_coins")));
  user.increaseCatalysts(toUnsigned(member(txn, "starterpack_catalysts")));

  // This item marks players who have bought the pack.
  const InventorySKU* mark = client_.items.find(platform::StaticConfig::STARTER_PACK_SKU_ID);
  const bool is_marked = user.inventoryGenericItem(mark->id) != nullptr;
  if (!is_marked) user.putGenericItem(std::make_unique<InventoryItem>(*mark));

  const std::string cards = toText(member(txn, "starterpack_special_cards"));  // ids, separated by ","
  addSpecialCards(client_, runtime::split(cards, ","));
  user.increase(ResourceType::SCROLLS, toUnsigned(member(txn, "starterpack_scrolls")));
}

// Adds what the player gets for having watched a video.
void StorePurchases::addVideoRewards(const Record& txn) {
  User& user = client_.session->user;
  const auto track_reward = [this](Metric::Id event, std::uint32_t gain) {
    client_.track.CustomEvent(Metric::TOTAL_REWADS_WATCHED);
    client_.track.CustomEvent(event, static_cast<std::int32_t>(gain));
  };
  for (const VideoReward& reward : video_rewards) {
    const std::uint32_t gain = toUnsigned(member(txn, reward.field));
    if (gain == 0) continue;
    track_reward(reward.event, gain);
    user.increase(reward.resource, gain);
  }
  const bool renews_raids = toUnsigned(member(txn, "raid_trials")) > 0;
  if (renews_raids) {
    track_reward(Metric::TOTAL_REWARDS_RAIDS_RESETTED, 1);
    user.renewRaidTrials();
  }
}

// Adds the gift of an emerald package: a card, shards of one, or emeralds for players who have all cards.
void StorePurchases::addGift(const Record& txn) {
  User& user = client_.session->user;
  const std::string id = toText(member(txn, "lootbox_card_id"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(id);
  if (!card) {
    const std::uint32_t emeralds = toUnsigned(member(txn, "lootbox_hardcurrency"));
    if (emeralds > 0) user.increasePaidHardCurrency(emeralds);
    return;
  }

  const bool is_owned = user.inventoryCard(id) != nullptr;
  if (is_owned) return;
  const bool is_complete = member(txn, "lootbox_card_complete") == true;  // with the shards of this gift
  if (is_complete) {
    user.putInventoryConquestUnitCard(*card);
  } else {
    user.appendConquestCardShards(id, toUnsigned(member(txn, "lootbox_card_shards")));
  }
}

// Shows the parts of the transaction one after another, and skips those that it doesn't contain. Each step
// gets the next one as a callback, so the last one comes first here.
void StorePurchases::show(const RecordPtr& txn, const Callback& on_close) {
  is_showing_transaction_ = true;
  const auto show_next_transaction = [this, on_close] { showNext(on_close); };
  const auto show_video_rewards = [this, txn, show_next_transaction] {
    checkRewardedVideo(*txn, show_next_transaction);
  };
  const auto show_emeralds = [this, txn, show_video_rewards] {
    checkEmeraldPackage(*txn, show_video_rewards);
  };
  const auto show_tickets = [this, txn, show_emeralds] { checkLotteryTickets(*txn, show_emeralds); };
  checkStarterpack(*txn, show_tickets);
}

// Shows the next transaction, if one has arrived in the meantime. Otherwise calls `on_close`.
void StorePurchases::showNext(const Callback& on_close) {
  is_showing_transaction_ = false;
  if (show_queue_.empty()) return on_close();
  const RecordPtr txn = runtime::takeFirst(show_queue_);
  show(txn, on_close);
}

// Confirms that the items have arrived. Only then does the server add them to the player's record.
void StorePurchases::confirm(const std::string& id) {
  const auto on_answer = [this](const RecordPtr& answer) {
    client_.requests.renewSession();  // the server's last data may not contain the items yet
    receiveTransaction(*answer);      // the next one, if there is one
  };
  requestUntilAnswered(client_, poll_transactions, {{"received", id}}, on_answer);
}

void StorePurchases::receiveTransaction(const Record& answer) {
  const Record& txn = member(answer, "inapp_txn");
  const bool has_transaction = txn.is_object();
  const bool is_purchase_running = purchase_ != nullptr;  // it asks for its transaction itself
  if (!has_transaction || is_purchase_running) return;
  const bool is_new = apply(txn);
  if (!is_new) return;
  show_queue_.push_back(runtime::share(Record(txn)));
  showQueueWhenFree();
}

// Shows the transactions in the queue, one after another, as soon as nothing else occupies the player.
void StorePurchases::showQueueWhenFree() {
  // While a transaction is shown, there is nothing to do here: when its dialogs close, the queue follows.
  const auto has_to_show = [this] { return !show_queue_.empty() && !is_showing_transaction_; };
  const auto can_end_waiting = [this, has_to_show] {
    // A lesson would keep the player from closing the dialog.
    const bool is_player_free = client_.frame.isIdle() && !client_.frame.tutorialRuns();
    return is_player_free || !has_to_show();
  };
  const auto show_queue = [this, has_to_show] {
    if (has_to_show()) showNext(/*on_close=*/[] {});
  };
  client_.callWhen(can_end_waiting, show_queue);
}

// Closes the dialog in which the player has bought the pack, if it is open. Then calls `next`.
static void closeStarterPackOffer(Client& client, const StorePurchases::Callback& next) {
  gui::Symbol* dialog = client.frame.modalDialog();
  const bool is_offer_open = dialog && dialog->name == "asset_dlg_starterpack";
  if (is_offer_open) {
    client.frame.closeModalDialog(*dialog, next, Frame::instantly);
  } else {
    next();
  }
}

// Shows the special cards that the starter pack contains.
static void openStarterPackBooster(Client& client, const Record& txn, const StorePurchases::Callback& next) {
  const std::string& booster_id = client.session->server_vars.STARTERPACK_BOOSTER;
  const auto* booster = client.items.find<InventoryBoosterSKU>(booster_id);
  const std::string cards = toText(member(txn, "starterpack_special_cards"));  // ids, separated by ","
  const std::uint32_t scrolls = toUnsigned(member(txn, "starterpack_scrolls"));
  const auto show_scrolls = [&client, scrolls, next] { showScrollsForCopies(client, scrolls, next); };
  showSpecialCards(client, booster, runtime::split(cards, ","), show_scrolls);
}

// Shows the starter pack if the transaction contains it, and then calls `next`.
void StorePurchases::checkStarterpack(const Record& txn, const Callback& next) {
  const bool has_starter_pack = member(txn, "starterpack") == true;
  if (!has_starter_pack) return next();
  client_.gui.sounds.Play("income");

  const core::Language& language = client_.language;
  const auto coins = static_cast<std::int32_t>(toUnsigned(member(txn, "starterpack_coins")));
  const auto catalysts = static_cast<std::int32_t>(toUnsigned(member(txn, "starterpack_catalysts")));
  const std::string coins_text = core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS, coins,
                                                         core::GrammaticalCase::accusative);
  const std::string catalysts_text = language.trCount(
      catalysts, {"катализатор", "катализатора", "катализаторов"}, {"catalyst", "catalysts", "catalysts"});
  const std::string message =
      language.tr("Спасибо за покупку! Вы получили %1 и %2. Теперь откроем Бустер!",
                  "Thanks for your purchase! You've got %1 and %2. Now let's open the Booster!",
                  {coins_text, catalysts_text});

  const auto open_booster = [this, txn, next] { openStarterPackBooster(client_, txn, next); };
  const auto on_close = [this, open_booster] { closeStarterPackOffer(client_, open_booster); };
  client_.requests.showNoticeBox(language.tr(captions::success), message, on_close);
}

// Shows the lottery tickets if the transaction contains any, and then calls `next`.
void StorePurchases::checkLotteryTickets(const Record& txn, const Callback& next) {
  const std::uint32_t tickets = toUnsigned(member(txn, "lottery_tickets"));
  if (tickets == 0) return next();
  client_.gui.sounds.Play("income");
  const std::string_view text = client_.language.tr("Спасибо за покупку! Пусть удача сопутствует вам.",
                                                    "Many thanks for your purchase! May luck be with you.");
  const std::string_view title = client_.language.tr("ВАШИ БИЛЕТЫ", "YOUR LOTTERY TICKETS");
  showCollectedResources(client_, text, ResourceType::LOTTERYTICKETS, tickets, next, title);
}

// Shows the emeralds and their gift if the transaction contains a package, and then calls `next`.
void StorePurchases::checkEmeraldPackage(const Record& txn, const Callback& next) {
  const std::uint32_t emeralds = toUnsigned(member(txn, "pkg_emeralds"));
  if (emeralds == 0) return next();
  const std::string_view text =
      client_.language.tr("Спасибо за покупку! Ваши изумруды:", "Thanks for the purchase! Your emeralds:");
  const auto show_its_gift = [this, txn, next] { showGift(txn, next); };
  showPurchasedEmeralds(client_, emeralds, text, show_its_gift);
}

// Shows the gift of an emerald package, if it has one.
void StorePurchases::showGift(const Record& txn, const Callback& next) {
  const std::string card_id = toText(member(txn, "lootbox_card_id"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(card_id);
  if (card) return showGiftCard(txn, *card, next);

  // Players who have all cards get emeralds.
  const std::uint32_t emeralds = toUnsigned(member(txn, "lootbox_hardcurrency"));
  if (emeralds == 0) return next();
  const std::string_view text =
      client_.language.tr("Подарок содержал горсть изумрудов!", "The gift contained a pile of emeralds!");
  showPurchasedEmeralds(client_, emeralds, text, next);
}

// Shows the card, or its shards if the player doesn't have all of them yet.
void StorePurchases::showGiftCard(const Record& txn, const InventoryUnitCardSKU& card, const Callback& next) {
  const auto show_details = [this, &card] {
    const InventoryCard* owned_card = client_.session->user.inventoryCard(card.id);
    client_.navigator.showCardInfo({.sku = &card, .item = owned_card, .disable_upgrade = true});
  };
  const auto explain_shards = [this, &card] {
    const std::string message = client_.language.tr(
        "Эти осколки необходимы для получения Карты Завоеваний «%1».",
        "These shards are needed for the Conquest Card '%1'.", {runtime::capitalized(card.name)});
    client_.requests.showNoticeBox(client_.language.tr(captions::help), message);
  };

  Dialog_LootboxResult& dialog = client_.dialogs.get<Dialog_LootboxResult>();
  const std::uint32_t gift_size = toUnsigned(member(txn, "lootbox_type"));
  const InventoryItem* shards = shardsOf(client_, card.id);  // null if the card is complete
  const std::uint32_t shards_required = client_.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
  dialog.fillup(client_.icons, gift_size, &card, shards, shards_required, show_details);
  client_.frame.closeOnClick(dialog.btn_close, dialog, next);
  client_.frame.onClick(dialog.btn_info, explain_shards);
  client_.gui.sounds.Play("win");
  client_.frame.showModalDialog(dialog);
}

// Shows what the player has got for watching a video: the first reward in `video_rewards` from this index on,
// and then, by calling itself, the others. `checkRaidTrials` follows at the end, and calls `next`.
void StorePurchases::checkRewardedVideo(const Record& txn, const Callback& next, std::size_t first_reward) {
  const bool are_all_shown = first_reward == std::size(video_rewards);
  if (are_all_shown) return checkRaidTrials(txn, next);

  const VideoReward& reward = video_rewards[first_reward];
  const auto show_next_rewards = [this, txn, next, first_reward] {
    checkRewardedVideo(txn, next, first_reward + 1);
  };
  const std::uint32_t gain = toUnsigned(member(txn, reward.field));
  if (gain == 0) return show_next_rewards();

  const core::Language& language = client_.language;
  const bool is_emeralds = reward.resource == std::string_view(ResourceType::EMERALDS);
  if (is_emeralds) {
    showPurchasedEmeralds(client_, gain, language.tr(reward.text), show_next_rewards);
  } else {
    showCollectedResources(client_, language.tr(reward.text), reward.resource, gain, show_next_rewards,
                           language.tr(captions::reward));
  }
}

// Notifies the player if a watched video has renewed the raid attempts, and then calls `next`.
void StorePurchases::checkRaidTrials(const Record& txn, const Callback& next) {
  const bool renews_raids = toUnsigned(member(txn, "raid_trials")) > 0;
  if (!renews_raids) return next();
  client_.requests.showNoticeBox(client_.language.tr(captions::reward),
                                 client_.language.tr("Спасибо за просмотр! Попытки рейдов восстановлены!",
                                                     "Thanks for watching! Your raid attempts are restored."),
                                 next);
}

}  // namespace lobby
