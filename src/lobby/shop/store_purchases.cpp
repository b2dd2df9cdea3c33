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
#include "runtime/shape.h"
#include "runtime/text.h"

namespace lobby {

using gui::LAYER;
using platform::InappPlatformCapabilities, platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

static constexpr char pollTransactions[] = "user.poll_pending_transactions";

namespace {

struct VideoReward {
  const char *field, *resource;
  Metric::Id event;
  core::Text text;
};
constexpr VideoReward videoRewards[] = {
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
static void ask(Client& client, const std::string& cmd, Record params, const net::AnswerCallback& on_answer) {
  net::SentRequest request = client.server.Request(cmd, std::move(params), on_answer);
  if (request.sent()) return;
  request.withdraw();
  on_answer(nullptr);
}

void requestUntilAnswered(Client& client, const std::string& cmd, Record params,
                          net::AnswerCallback on_answer) {
  static constexpr double pause = 2;
  const std::weak_ptr<GameSession> session = client.session;
  ask(client, cmd, params, [=, &client, heard = std::move(on_answer)](const RecordPtr& answer) {
    if (client.session != session.lock()) return;
    if (answer) return heard(answer);
    client.loop.task.event(pause, [=, &client] {
      if (client.session == session.lock()) requestUntilAnswered(client, cmd, params, heard);
    });
  });
}

// One purchase, from opening the store until the server has credited it
class StorePurchases::Purchase : public std::enable_shared_from_this<Purchase> {
 public:
  Purchase(StorePurchases& owner, ResultCallback on_result)
      : owner_(owner),
        client_(owner.client_),
        session_(client_.session),
        on_result_(std::move(on_result)),
        blocks_(client_.device.inappCapabilities() & InappPlatformCapabilities::HAS_CANCEL_NOTIFICATION) {
    watch();
    frames_ = client_.application.stage.frame.add([this](double) { watch(); });
  }
  ~Purchase() {
    for (const auto& widget : std::initializer_list<runtime::DisplayObject*>{tint_.get(), wheel_.get()}) {
      if (widget && client_.gui.displayList.has(*widget)) client_.gui.displayList.remove(*widget);
    }
  }

  void paid(bool credited) {
    if (!credited) return end(nullptr);
    if (blocks_) {
      tint_ = std::make_shared<runtime::Shape>();
      wheel_ = std::make_shared<gui::ProgressWheelWidget>(client_.application, 32, 16);
      client_.gui.displayList.insert(*tint_, LAYER::GUI_OVERLAY + 1);
      client_.gui.displayList.insert(*wheel_, LAYER::GUI_OVERLAY + 2);
      layout();
      resized_ = client_.application.stage.resized.add([this] { layout(); });
    }
    askServer(0);
  }

 private:
  // Blocks all input, except for the store's own alert. If the session ends, the purchase ends too, and the
  // items are credited at the next login.
  void watch() {
    const runtime::Stage& stage = client_.application.stage;
    if (client_.session != session_.lock() ||
        client_.frame.isOpen(client_.dialogs.get<Dialog_FatalMsgBox>())) {
      client_.application.release(std::exchange(owner_.purchase_, nullptr));
      frames_.remove();
      block_.reset();
    } else if (!blocks_ || DeviceAlert::isOpen(stage)) {
      block_.reset();
    } else if (!block_) {
      block_ = stage.blockInput();
    }
  }

  void layout() {
    const double width = client_.application.stage.stageWidth(),
                 height = client_.application.stage.stageHeight();
    tint_->clear();
    tint_->rectangle({0, 0, width, height}, 0x000080, 0.45);
    wheel_->setPosition({width / 2, height / 2});
  }

  void askServer(int attempt) {
    ask(client_, pollTransactions, Record::object(),
        [self = weak_from_this(), attempt](const RecordPtr& answer) {
          if (const auto purchase = self.lock()) purchase->hear(attempt, answer);
        });
  }

  void hear(int attempt, const RecordPtr& answer) {
    static constexpr int lastAttempt = 5;
    if (owner_.purchase_.get() != this) return;
    if (answer && answer->contains("inapp_txn")) return end(runtime::share(Record((*answer)["inapp_txn"])));
    if (attempt < lastAttempt) {
      client_.loop.task.event(1 + 0.5 * attempt, [self = weak_from_this(), attempt] {
        if (const auto purchase = self.lock()) purchase->askServer(attempt + 1);
      });
      return;
    }
    const core::Language& language = client_.language;
    Client& client = client_;
    const ResultCallback on_result = std::exchange(on_result_, [](const RecordPtr&) {});
    end(nullptr);
    client.requests.showNoticeBox(
        language.tr("ОБРАБОТКА...", "PROCESSING..."),
        language.tr(
            "Чуточку терпения, ваша транзакция еще в обработке. Можно перезайти в приложение через "
            "некоторое время.",
            "Your purchase is still being processed. If nothing happens, restart the game in a minute."),
        [on_result] { on_result(nullptr); });
  }

  void end(const RecordPtr& txn) {
    const std::shared_ptr<Purchase> held = std::exchange(owner_.purchase_, nullptr);
    frames_.remove();
    block_.reset();
    client_.application.release(held);
    if (tint_) client_.gui.displayList.remove(*std::exchange(tint_, nullptr));
    if (wheel_) client_.gui.displayList.remove(*std::exchange(wheel_, nullptr));
    if (!txn) client_.requests.renewSession();  // fetches items that were credited during this purchase
    on_result_(txn);
  }

  StorePurchases& owner_;
  Client& client_;
  const std::weak_ptr<GameSession> session_;
  ResultCallback on_result_;
  const bool blocks_;
  std::shared_ptr<void> block_;
  std::shared_ptr<runtime::Shape> tint_;
  std::shared_ptr<gui::ProgressWheelWidget> wheel_;
  runtime::Listener frames_, resized_;
};

StorePurchases::StorePurchases(Client& client) : client_(client) {}
StorePurchases::~StorePurchases() = default;

void StorePurchases::inappPurchase(const platform::InappSKU& sku, ResultCallback on_result) {
  modalPollPendingTransactions(std::move(on_result), [this, sku](std::function<void(bool)> done) {
    if (!(client_.device.inappCapabilities() & InappPlatformCapabilities::REQUIRES_BOOTSTRAP)) {
      return buy(sku, Record::object(), std::move(done));
    }
    ask(client_, "payment.bootstrap", {{"sku_id", sku.id}, {"ui_lang", client_.language.code()}},
        [this, sku, done = std::move(done)](const RecordPtr& answer) {
          const bool isOpen = answer && !member(*answer, "txn_id").is_null();
          if (!isOpen) return done(false);
          buy(sku, *answer, done);
        });
  });
}

void StorePurchases::buy(const platform::InappSKU& sku, const Record& order, std::function<void(bool)> done) {
  const auto textOf = [&](const char* name) -> std::optional<std::string> {
    const Record& value = member(order, name);
    if (value.is_null()) return std::nullopt;
    return toText(value);
  };
  const platform::InappPurchaseAttachment attachment{
      .cohort = client_.session->user.cohort(),
      .price_tier = client_.session->user.purchasePowerTier(),
      .encoded_payload = platform::InappPurchaseAttachment::MakePayload(
          client_.launcher.currentAccount()->login_api->loginPlatform(), client_.session->user_profile.uid,
          sku.currency_code, sku.price_x100()),
      .order_id = textOf("order_id"),
      .txn_id = textOf("txn_id")};
  client_.device.purchaseItem(
      [done = std::move(done)](const Record& receipt) { done(receipt != Record(false)); }, sku, attachment);
}

void StorePurchases::modalPollPendingTransactions(ResultCallback on_result, const Initiate& initiate_txn_fn) {
  if (purchase_) return on_result(nullptr);
  purchase_ = std::make_shared<Purchase>(*this, std::move(on_result));
  initiate_txn_fn([this, purchase = std::weak_ptr(purchase_)](bool credited) {
    if (const auto held = purchase.lock(); held && held == purchase_) held->paid(credited);
  });
}

// Transactions

void StorePurchases::applyAndShowInappTransactionResult(const RecordPtr& txn, Callback on_close) {
  if (!take(*txn)) return on_close();
  show(txn, on_close);
}

// Returns false if the transaction has been applied before.
bool StorePurchases::take(const Record& txn) {
  if (client_.session != session_.lock()) {
    session_ = client_.session;
    applied_.clear();
    waiting_.clear();
    shows_ = false;
  }
  if (const std::string id = toText(member(txn, "id")); !id.empty()) {
    confirm(id);
    if (!applied_.insert(id).second) return false;
  }
  client_.session->login->last_donation_time = client_.loop.clock.now();

  User& user = client_.session->user;
  const auto amount = [&](const char* field) { return toUnsigned(member(txn, field)); };
  if (member(txn, "starterpack") == true) {
    client_.track.CustomEvent(Metric::TOTAL_STARTERPACKS_PURCHASED);
    user.increasePaidSoftCurrency(amount("starterpack_coins"));
    user.increaseCatalysts(amount("starterpack_catalysts"));
    const InventorySKU* pack = client_.items.find(platform::StaticConfig::STARTER_PACK_SKU_ID);
    if (!user.inventoryGenericItem(pack->id)) user.putGenericItem(std::make_unique<InventoryItem>(*pack));
    addSpecialCards(client_, runtime::split(toText(member(txn, "starterpack_special_cards")), ","));
    user.increase(ResourceType::SCROLLS, amount("starterpack_scrolls"));
  }
  user.adjustLotteryTickets(user.lotteryTickets() + amount("lottery_tickets"));
  if (const std::uint32_t emeralds = amount("pkg_emeralds")) {
    client_.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PACKAGES_PURCHASED);
    client_.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PURCHASED, static_cast<std::int32_t>(emeralds));
    user.increasePaidHardCurrency(emeralds);
    takeGift(txn);
  }
  const auto countVideo = [this](Metric::Id reward, std::uint32_t gain) {
    client_.track.CustomEvent(Metric::TOTAL_REWADS_WATCHED);
    client_.track.CustomEvent(reward, static_cast<std::int32_t>(gain));
  };
  for (const VideoReward& reward : videoRewards) {
    const std::uint32_t gain = amount(reward.field);
    if (gain == 0) continue;
    countVideo(reward.event, gain);
    user.increase(reward.resource, gain);
  }
  if (amount("raid_trials") > 0) {
    countVideo(Metric::TOTAL_REWARDS_RAIDS_RESETTED, 1);
    user.renewRaidTrials();
  }
  return true;
}

// Adds the gift to the player's record: a card, shards of one, or emeralds for players who have all cards.
void StorePurchases::takeGift(const Record& txn) {
  User& user = client_.session->user;
  const std::string id = toText(member(txn, "lootbox_card_id"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(id);
  if (!card) {
    const std::uint32_t emeralds = toUnsigned(member(txn, "lootbox_hardcurrency"));
    if (emeralds > 0) user.increasePaidHardCurrency(emeralds);
  } else if (user.inventoryCard(id)) {
    // nothing to add: the player has the card
  } else if (member(txn, "lootbox_card_complete") == true) {
    user.putInventoryConquestUnitCard(*card);
  } else {
    user.appendConquestCardShards(id, toUnsigned(member(txn, "lootbox_card_shards")));
  }
}

void StorePurchases::show(const RecordPtr& txn, const Callback& on_close) {
  shows_ = true;
  checkStarterpack(*txn, [=, this] {
    checkLotteryTickets(*txn, [=, this] {
      checkEmeraldPackage(*txn, [=, this] { checkRewardedVideo(*txn, [=, this] { goOn(on_close); }); });
    });
  });
}

// Shows the next transaction, if one has arrived in the meantime.
void StorePurchases::goOn(const Callback& on_close) {
  shows_ = false;
  if (waiting_.empty()) return on_close();
  const RecordPtr next = waiting_.front();
  waiting_.pop_front();
  show(next, on_close);
}

// Confirms that the items have arrived. Only then does the server add them to the player's record.
void StorePurchases::confirm(const std::string& id) {
  requestUntilAnswered(client_, pollTransactions, {{"received", id}}, [this](const RecordPtr& answer) {
    client_.requests.renewSession();  // the server's last data may not contain the items yet
    takeNext(*answer);
  });
}

void StorePurchases::takeNext(const Record& answer) {
  const Record& txn = member(answer, "inapp_txn");
  if (!txn.is_object() || purchase_ || !take(txn)) return;
  waiting_.push_back(runtime::share(Record(txn)));
  client_.loop.task.thread([this, session = session_] {
    if (client_.session != session.lock() || shows_ || waiting_.empty()) return false;
    // Waits for the end of a lesson, because it would keep the player from closing the dialog.
    if (!client_.frame.isIdle() || client_.frame.tutorialRuns()) return true;
    goOn([] {});
    return false;
  });
}

void StorePurchases::checkStarterpack(const Record& txn, const Callback& next) {
  if (member(txn, "starterpack") != true) return next();
  const std::uint32_t coins = toUnsigned(member(txn, "starterpack_coins")),
                      catalysts = toUnsigned(member(txn, "starterpack_catalysts"));
  client_.gui.sounds.Play("income");
  const auto tellOfScrolls = [this, next, scrolls = toUnsigned(member(txn, "starterpack_scrolls"))] {
    showScrollsForCopies(client_, scrolls, next);
  };
  const auto openBooster = [this, tellOfScrolls, cards = toText(member(txn, "starterpack_special_cards"))] {
    const auto* booster =
        client_.items.find<InventoryBoosterSKU>(client_.session->server_vars.STARTERPACK_BOOSTER);
    showSpecialCards(client_, booster, runtime::split(cards, ","), tellOfScrolls);
  };
  client_.requests.showNoticeBox(
      client_.language.tr(captions::success),
      client_.language.tr(
          "Спасибо за покупку! Вы получили %1 и %2. Теперь откроем Бустер!",
          "Thanks for your purchase! You've got %1 and %2. Now let's open the Booster!",
          {core::FormatVerbalPrice(client_.language, CurrencyType::CURRENCY_COINS,
                                   static_cast<std::int32_t>(coins), core::GrammaticalCase::accusative),
           client_.language.trCount(static_cast<std::int32_t>(catalysts),
                                    {"катализатор", "катализатора", "катализаторов"},
                                    {"catalyst", "catalysts", "catalysts"})}),
      [this, openBooster] {
        gui::Symbol* offer = client_.frame.modalDialog();
        if (!offer || offer->name != "asset_dlg_starterpack") return openBooster();
        client_.frame.closeModalDialog(*offer, openBooster, Frame::instantly);
      });
}

void StorePurchases::checkLotteryTickets(const Record& txn, const Callback& next) {
  const std::uint32_t tickets = toUnsigned(member(txn, "lottery_tickets"));
  if (tickets == 0) return next();
  client_.gui.sounds.Play("income");
  showCollectedResources(client_,
                         client_.language.tr("Спасибо за покупку! Пусть удача сопутствует вам.",
                                             "Many thanks for your purchase! May luck be with you."),
                         ResourceType::LOTTERYTICKETS, tickets, next,
                         client_.language.tr("ВАШИ БИЛЕТЫ", "YOUR LOTTERY TICKETS"));
}

void StorePurchases::checkEmeraldPackage(const Record& txn, const Callback& next) {
  const std::uint32_t emeralds = toUnsigned(member(txn, "pkg_emeralds"));
  if (emeralds == 0) return next();
  showPurchasedEmeralds(
      client_, emeralds,
      client_.language.tr("Спасибо за покупку! Ваши изумруды:", "Thanks for the purchase! Your emeralds:"),
      [this, txn, next] { showGift(txn, next); });
}

void StorePurchases::showGift(const Record& txn, const Callback& next) {
  const std::string id = toText(member(txn, "lootbox_card_id"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(id);
  if (!card) {
    const std::uint32_t emeralds = toUnsigned(member(txn, "lootbox_hardcurrency"));
    if (emeralds == 0) return next();
    return showPurchasedEmeralds(
        client_, emeralds,
        client_.language.tr("Подарок содержал горсть изумрудов!", "The gift contained a pile of emeralds!"),
        next);
  }
  const InventoryItem* shards = shardsOf(client_, id);
  Dialog_LootboxResult& dialog = client_.dialogs.get<Dialog_LootboxResult>();
  dialog.fillup(
      client_.icons, toUnsigned(member(txn, "lootbox_type")), card, shards,
      client_.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED, [this, card] {
        client_.navigator.showCardInfo(
            {.sku = card, .item = client_.session->user.inventoryCard(card->id), .disable_upgrade = true});
      });
  client_.frame.closeOnClick(dialog.btn_close, dialog, next);
  client_.frame.onClick(dialog.btn_info, [this, card] {
    client_.requests.showNoticeBox(
        client_.language.tr(captions::help),
        client_.language.tr("Эти осколки необходимы для получения Карты Завоеваний «%1».",
                            "These shards are needed for the Conquest Card '%1'.",
                            {runtime::capitalized(card->name)}));
  });
  client_.gui.sounds.Play("win");
  client_.frame.showModalDialog(dialog);
}

// Shows the rewards one after another
void StorePurchases::checkRewardedVideo(const Record& txn, const Callback& next, std::size_t reward) {
  const core::Language& language = client_.language;
  if (reward == std::size(videoRewards)) {
    if (toUnsigned(member(txn, "raid_trials")) == 0) return next();
    return client_.requests.showNoticeBox(
        language.tr(captions::reward),
        language.tr("Спасибо за просмотр! Попытки рейдов восстановлены!",
                    "Thanks for watching! Your raid attempts are restored."),
        next);
  }
  const auto& [field, resource, _, text] = videoRewards[reward];
  const auto goOn = [this, txn, next, reward] { checkRewardedVideo(txn, next, reward + 1); };
  const std::uint32_t amount = toUnsigned(member(txn, field));
  if (amount == 0) return goOn();
  if (resource == std::string_view(ResourceType::EMERALDS)) {
    return showPurchasedEmeralds(client_, amount, language.tr(text), goOn);
  }
  showCollectedResources(client_, language.tr(text), resource, amount, goOn, language.tr(captions::reward));
}

}  // namespace lobby
