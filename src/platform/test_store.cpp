#include "platform/test_store.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "runtime/text.h"

namespace platform {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

static constexpr double openingTimeout = 1000;  // milliseconds

TestStore::TestStore(runtime::Application& application, runtime::HttpClient& http, LocalExtension& device,
                     const core::Language& language, std::string server, std::filesystem::path folder)
    : application_(application),
      http_(http),
      device_(device),
      language_(language),
      server_(std::move(server)),
      receipts_(application, http, server_, std::move(folder)) {
  // Handles the device's calls to a phone's store. The callback returns false for all other calls.
  device.answerStoreCall = [this](const std::string& name, const LocalExtension::Arguments& arguments,
                                  const AnswerCallback& answer) {
    if (name == "InitializeInappPurchaseSystem") {
      open(answer);
      return true;
    }
    if (name == "PurchaseItem") {
      const std::string product = toText(arguments.at(0));
      const std::string payload = toText(arguments.at(1));
      purchase(product, payload, answer);
      return true;
    }
    return false;
  };
}

TestStore::~TestStore() { device_.answerStoreCall = nullptr; }  // since it uses this store

// Opens the store. Old receipts are sent to the server first, so that the player has the items at the login.
// If the server doesn't respond in time, the game starts without waiting for it.
void TestStore::open(const AnswerCallback& answer) {
  opening_ = {.answer = answer, .numPendingTasks = 2};  // sending the receipts and fetching the prices
  receipts_.sendAll([this] { finishTask(); });
  openTimeout_ = {application_.timers, openingTimeout, [this] { finishOpening(); }};
  fetchPrices([this] { finishTask(); });
}

// Called when one of the two tasks has been completed. The last one opens the store.
void TestStore::finishTask() {
  if (!opening_) return;  // the store has been opened without waiting for the task
  --opening_->numPendingTasks;
  if (opening_->numPendingTasks == 0) finishOpening();
}

void TestStore::finishOpening() {
  const AnswerCallback answer = opening_->answer;
  opening_.reset();
  openTimeout_.cancel();
  answerWithPrices(answer);
}

// Calls back with the price list as JSON, or with null if the server has sent none.
void TestStore::answerWithPrices(const AnswerCallback& answer) {
  if (!prices_) return answer(nullptr);
  const std::string json = prices_->dump();
  answer(&json);
}

// Fetches the price list from the game server. Calls back even if the server has none.
void TestStore::fetchPrices(std::function<void()> onFetched) {
  const auto storePrices = [this, onFetched](const runtime::HttpAnswer& answer) {
    Record prices = runtime::parseOrNull(answer.body);
    const bool isValid = answer.status == 200 && member(prices, "pricelist").is_array();
    if (isValid) prices_ = runtime::share(std::move(prices));
    onFetched();
  };
  fetching_ = http_.send({.url = server_ + "store/prices"}, storePrices);
}

// Purchases

// Returns a product's name in the player's language, such as "500 emeralds".
std::string TestStore::nameOf(const Record& product) const {
  const std::optional<std::string> title = productTitle(product, std::string(language_.code()));
  if (title) return *title;

  // Products without a title are named after their amount.
  const auto amount = static_cast<std::int32_t>(toUnsigned(member(product, "amount")));
  const bool isLotteryTicket = toText(member(product, "id")).starts_with("lottery.");
  if (isLotteryTicket) {
    return language_.trCount(amount, {"билет лотереи", "билета лотереи", "билетов лотереи"},
                             {"lottery ticket", "lottery tickets", "lottery tickets"});
  }
  constexpr std::uint32_t emeralds = 1;  // the number of the currency that players buy
  return core::FormatVerbalPrice(language_, emeralds, amount, core::GrammaticalCase::nominative);
}

// Buys a product if the player confirms it.
void TestStore::purchase(const std::string& product, const std::string& payload,
                         const AnswerCallback& answer) {
  const auto payIfConfirmed = [=, this](bool isConfirmed) {
    if (!isConfirmed) return answer(nullptr);
    pay(product, payload, answer);
  };
  confirm(product, payIfConfirmed);
}

// Asks the player whether to buy a product. Without an answer, nothing is confirmed.
void TestStore::confirm(const std::string& product, const DecisionCallback& onDecided) {
  if (!device_.alert) return onDecided(false);  // the program can't show questions
  if (prices_) return askForConfirmation(product, onDecided);

  // The server hasn't answered so far, so it is asked once more.
  const auto continueWithPrices = [=, this] {
    if (!prices_) return reportClosedStore(onDecided);
    confirm(product, onDecided);
  };
  fetchPrices(continueWithPrices);
}

static std::string storeTitle(const core::Language& language) {
  return std::string(language.tr("ПРОБНЫЙ МАГАЗИН", "TEST STORE"));
}

// Tells the player that nothing can be bought.
void TestStore::reportClosedStore(const DecisionCallback& onDecided) {
  LocalExtension::Alert notice;
  notice.title = storeTitle(language_);
  notice.text = language_.tr("Магазин закрыт: игровой сервер запущен без него.",
                             "The store is closed: the game server runs without it.");
  notice.buttons = {"OK"};
  notice.onButton = [onDecided](int) { onDecided(false); };
  device_.alert(notice);
}

// Returns the product's entry in the price list; null if there is no such product.
const Record* TestStore::findProduct(const std::string& id) const {
  for (const Record& entry : member(*prices_, "pricelist")) {
    if (member(entry, "id") == id) return &entry;
  }
  return nullptr;
}

void TestStore::askForConfirmation(const std::string& productId, const DecisionCallback& onDecided) {
  const Record* product = findProduct(productId);
  if (!product) return onDecided(false);

  const std::string name = runtime::capitalized(nameOf(*product));
  const std::string price = toText(member(*product, "display_price"));  // such as "0.99 $"
  LocalExtension::Alert question;
  question.title = storeTitle(language_);
  question.text =
      language_.tr("%1 за %2.\n\nЭто проба: деньги не списываются. Купить?",
                   "%1 for %2.\n\nThis is a test: no money is taken. Do you want to buy it?", {name, price});
  question.buttons = {std::string(language_.tr("НЕТ", "NO")), std::string(language_.tr("КУПИТЬ", "BUY"))};
  question.onButton = [onDecided](int button) {
    const bool isDeclined = button == 0;  // the button "NO"
    onDecided(!isDeclined);
  };
  device_.alert(question);
}

void TestStore::subscribe(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                          const AnswerCallback& answer) {
  const bool needsConfirmation = action == InappSubscriptionAction::CREATE;
  if (!needsConfirmation) return changeSubscription(action, id, payload, answer);

  const auto subscribeIfConfirmed = [=, this](bool isConfirmed) {
    if (!isConfirmed) return answer(nullptr);
    changeSubscription(action, id, payload, answer);
  };
  confirm(id, subscribeIfConfirmed);
}

void TestStore::changeSubscription(InappSubscriptionAction action, const std::string& id,
                                   const std::string& payload, const AnswerCallback& answer) {
  const Record change{{"action", static_cast<int>(action)}, {"id", id}, {"payload", payload}};
  const runtime::HttpRequest request{.url = server_ + "store/subscriptions",
                                     .method = "POST",
                                     .headers = {{"Content-Type", "application/json"}},
                                     .body = change.dump()};
  const auto handleResponse = [answer](const runtime::HttpAnswer& response) {
    const bool isChanged = response.status == 200;
    answer(isChanged ? &response.body : nullptr);  // the response is the subscription's id
  };
  subscribing_ = http_.send(request, handleResponse);
}

void TestStore::pay(const std::string& product, const std::string& payload, const AnswerCallback& answer) {
  const auto reportSuccess = [answer] {
    const std::string noReceipt;  // only real stores send one; null would mean a failure
    answer(&noReceipt);
  };
  try {
    receipts_.add(product, payload, reportSuccess);  // once this is written, the purchase can't get lost
  } catch (const std::exception& error) {
    application_.log.write(std::string("the purchase failed: ") + error.what());
    answer(nullptr);
  }
}

}  // namespace platform
