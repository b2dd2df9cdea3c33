#include "platform/test_store.h"

#include <fcntl.h>
#include <unistd.h>

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "platform/local_extension.h"
#include "runtime/file.h"
#include "runtime/text.h"

namespace platform {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

static constexpr double openingTimeout = 1000, longestRetryDelay = 60000;  // milliseconds

TestStore::TestStore(runtime::Application& application, runtime::HttpClient& http, LocalExtension& device,
                     const core::Language& language, std::string server, std::filesystem::path folder)
    : application_(application),
      http_(http),
      device_(device),
      language_(language),
      server_(std::move(server)),
      folder_(std::move(folder)) {
  device.answerStoreCall = [this](const std::string& name, const LocalExtension::Arguments& arguments,
                                  const AnswerCallback& answer) {
    if (name == "InitializeInappPurchaseSystem") {
      open(answer);
    } else if (name == "PurchaseItem") {
      purchase(toText(arguments.at(0)), toText(arguments.at(1)), answer);
    } else {
      return false;
    }
    return true;
  };
}

// Opens the store. Old receipts are sent to the server first, so that the player has the items at the login.
// If the server doesn't respond in time, the game starts without waiting for it.
void TestStore::open(const AnswerCallback& answer) {
  const auto isOpen = std::make_shared<bool>(false);
  const auto openNow = [this, answer, isOpen] {
    if (*isOpen) return;
    *isOpen = true;
    openTimeout_.cancel();
    const std::string prices = prices_ ? prices_->dump() : "";
    answer(prices_ ? &prices : nullptr);
  };
  const auto pendingTasks = std::make_shared<int>(1);  // fetching the prices; receipts are counted below
  const auto finishTask = [openNow, pendingTasks] {
    --*pendingTasks;
    if (*pendingTasks == 0) openNow();
  };

  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, ignored)) {
    if (entry.path().extension() != ".receipt") continue;
    ++*pendingTasks;
    book(entry.path(), finishTask);
  }
  openTimeout_ = {application_.timers, openingTimeout, openNow};
  fetchPrices(finishTask);
}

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

std::string TestStore::nameOf(const Record& product) const {
  const Record& description = member(product, "description");
  if (description.is_string()) return toText(description);
  const Record& translation = member(description, std::string(language_.code()));
  if (translation.is_string()) return toText(translation);
  constexpr std::uint32_t emeralds = 1;  // the number of the currency that players buy
  const auto amount = static_cast<std::int32_t>(toUnsigned(member(product, "amount")));
  if (toText(member(product, "id")).starts_with("lottery.")) {
    return language_.trCount(amount, {"билет лотереи", "билета лотереи", "билетов лотереи"},
                             {"lottery ticket", "lottery tickets", "lottery tickets"});
  }
  return core::FormatVerbalPrice(language_, emeralds, amount, core::GrammaticalCase::nominative);
}

void TestStore::purchase(const std::string& product, const std::string& payload,
                         const AnswerCallback& answer) {
  confirmPurchase(product, answer, [=, this] { pay(product, payload, answer); });
}

// Calls `buy` if the player confirms the purchase, otherwise `answer` with null.
void TestStore::confirmPurchase(const std::string& product, const AnswerCallback& answer,
                                const std::function<void()>& buy) {
  if (!device_.alert) return answer(nullptr);
  if (!prices_) {
    return fetchPrices([=, this] {
      if (!prices_) return reportClosedStore(answer);
      confirmPurchase(product, answer, buy);
    });
  }
  for (const Record& entry : (*prices_)["pricelist"]) {
    if (member(entry, "id") == product) return askForConfirmation(entry, answer, buy);
  }
  answer(nullptr);
}

static std::string storeTitle(const core::Language& language) {
  return std::string(language.tr("ПРОБНЫЙ МАГАЗИН", "TEST STORE"));
}

void TestStore::reportClosedStore(const AnswerCallback& answer) {
  const std::string_view text = language_.tr("Магазин закрыт: игровой сервер запущен без него.",
                                             "The store is closed: the game server runs without it.");
  device_.alert({.title = storeTitle(language_),
                 .text = std::string(text),
                 .buttons = {"OK"},
                 .onButton = [answer](int) { answer(nullptr); }});
}

void TestStore::askForConfirmation(const Record& product, const AnswerCallback& answer,
                                   const std::function<void()>& buy) {
  const std::string question =
      language_.tr("%1 за %2.\n\nЭто проба: деньги не списываются. Купить?",
                   "%1 for %2.\n\nThis is a test: no money is taken. Do you want to buy it?",
                   {runtime::capitalized(nameOf(product)), toText(member(product, "display_price"))});
  const auto handleButton = [answer, buy](int button) {
    const bool isDeclined = button == 0;
    if (isDeclined) return answer(nullptr);
    buy();
  };
  device_.alert(
      {.title = storeTitle(language_),
       .text = question,
       .buttons = {std::string(language_.tr("НЕТ", "NO")), std::string(language_.tr("КУПИТЬ", "BUY"))},
       .onButton = handleButton});
}

void TestStore::subscribe(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                          const AnswerCallback& answer) {
  const auto send = [=, this] {
    const Record change{{"action", static_cast<int>(action)}, {"id", id}, {"payload", payload}};
    subscribing_ = http_.send({.url = server_ + "store/subscriptions",
                               .method = "POST",
                               .headers = {{"Content-Type", "application/json"}},
                               .body = change.dump()},
                              [answer](const runtime::HttpAnswer& subscribed) {
                                answer(subscribed.status == 200 ? &subscribed.body : nullptr);
                              });
  };
  if (action == InappSubscriptionAction::CREATE) return confirmPurchase(id, answer, send);
  send();
}

// Completes a purchase. Once its receipt is written, the purchase can't get lost.
void TestStore::pay(const std::string& product, const std::string& payload, const AnswerCallback& answer) {
  try {
    std::filesystem::create_directories(folder_);
    const std::string id = runtime::randomHexDigits();
    const std::filesystem::path receipt = folder_ / (id + ".receipt");
    runtime::writeDurably(receipt, Record{{"id", id}, {"product", product}, {"payload", payload}}.dump());
    book(receipt, [answer] {
      const std::string noReceipt;  // only real stores send one; null would mean a failure
      answer(&noReceipt);
    });
  } catch (const std::exception& error) {
    application_.log.write(std::string("the purchase failed: ") + error.what());
    answer(nullptr);
  }
}

// Sends the receipt until the server confirms or rejects it. `onTried` is called after the first attempt,
// even if that has failed.
void TestStore::book(const std::filesystem::path& receipt, std::function<void()> onTried) {
  std::string payment;
  try {
    payment = runtime::readFile(receipt);
    if (!runtime::parseOrNull(payment).is_object()) throw std::runtime_error("not a receipt");
  } catch (const std::exception& error) {
    setAside(receipt, error.what());
    return onTried();
  }
  const auto handleAnswer = [this, receipt, onTried](const runtime::HttpAnswer& answer) {
    handleBookingAnswer(receipt, answer);
    onTried();
  };
  bookings_[receipt].call = http_.send({.url = server_ + "store/payments",
                                        .method = "POST",
                                        .headers = {{"Content-Type", "application/json"}},
                                        .body = payment},
                                       handleAnswer);
}

void TestStore::handleBookingAnswer(const std::filesystem::path& receipt, const runtime::HttpAnswer& answer) {
  const bool isBooked = answer.status == 200 && answer.body == "booked", isRejected = answer.status == 400;
  if (isBooked) {
    std::error_code ignored;
    std::filesystem::remove(receipt, ignored);
    bookings_.erase(receipt);
  } else if (isRejected) {
    setAside(receipt, answer.body);
  } else {
    Booking& booking = bookings_[receipt];
    const auto tryAgain = [this, receipt] { book(receipt, /*onTried=*/[] {}); };
    booking.nextAttempt = {application_.timers, booking.retryDelay, tryAgain};
    booking.retryDelay = std::min(2 * booking.retryDelay, longestRetryDelay);
  }
}

// Renames a receipt that can't be booked, so that it isn't sent again.
void TestStore::setAside(const std::filesystem::path& receipt, const std::string& fault) {
  application_.log.write(receipt.string() + " is ignored: " + fault);
  std::error_code ignored;
  std::filesystem::rename(receipt, receipt.string() + ".refused", ignored);
  bookings_.erase(receipt);
}

}  // namespace platform
